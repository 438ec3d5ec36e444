/*
 * Runs the real detection and the real model download against a temporary home folder, with small
 * shell scripts in place of the tools and a local server in place of the Ollama daemon.
 * `beforeEach` builds all of this anew, and each test then adds the programs, files or answers
 * that it needs before it calls `detectors` or `ollamaModels`. Two tables hold the cases that
 * share a test body, one for sign-ins and one for downloads.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { FakePrograms } from '../../../../test/fakes/local-programs.ts'
import { type Answer, json, startOutside } from '../../../../test/fakes/outside.ts'
import { CliSignIns } from '../../../programs/cli-sign-ins.ts'
import { DependencyDetectors } from './dependency-detection.ts'
import { DEFAULT_OLLAMA_MODEL, OllamaModels, type OllamaPullProgress } from './ollama-models.ts'

let home: string
let programs: FakePrograms
let environment: NodeJS.ProcessEnv
let daemon: Awaited<ReturnType<typeof startOutside>>
let ollamaModels: OllamaModels
let detectors: DependencyDetectors
beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'tarvio-detection-'))
  programs = new FakePrograms(home)
  environment = {}
  daemon = await startOutside()
  ollamaModels = new OllamaModels({
    programs,
    ensureOllamaDaemon: async () => true,
    refreshOllamaProviderModels: async () => {},
    // Sends requests for the daemon's usual address to the local server, so that an Ollama running
    // on the developer's computer cannot influence the result.
    fetch: (address, init) => fetch(String(address).replace('http://127.0.0.1:11434', daemon.base), init),
  })
  // `environment` is handed over as an object that the cases change later. They must add to it, as
  // `Object.assign` does, because assigning a new object to the variable would not reach this
  // instance.
  const signIns = new CliSignIns({ homeFolder: home, environment, programs })
  detectors = new DependencyDetectors({ programs, signIns, ollamaModels, platform: 'linux', now: () => 0 })
})
afterEach(() => {
  daemon.stop()
  rmSync(home, { recursive: true })
})

function addFile(path: string, text = 'x') {
  mkdirSync(dirname(join(home, path)), { recursive: true })
  writeFileSync(join(home, path), text)
}

test('a tool counts as installed even when it cannot tell its version', async () => {
  // The blank line before the version and the text after it check that the first line with content
  // is taken, and nothing more.
  const node = programs.install('node', 'echo; echo v24.1.0; echo more')
  // Fails with a message on stderr. The tool stays installed, has no version, and the message
  // becomes its `error`.
  const bun = programs.install('bun', 'echo "wrong processor" >&2; exit 1')
  const { tools } = await detectors.detectDependencies()
  assert.partialDeepStrictEqual(tools, {
    homebrew: { installed: false, path: null, version: null },
    node: { installed: true, path: node, version: 'v24.1.0' },
    bun: { installed: true, path: bun, version: null, error: 'wrong processor' },
  })
})

/**
 * `providerAuth` names only what the case is about; the comparison ignores other keys.
 */
const signIns: { rule: string; prepare: () => void; providerAuth: object }[] = [
  {
    rule: 'Claude Code is asked itself, whatever files are there',
    // The file alone would speak for a sign-in. The program's answer wins, although it comes with
    // a failing exit code.
    prepare() {
      addFile('.claude/.credentials.json')
      programs.install('claude', `[ "$*" = "auth status" ] && echo '{"loggedIn": false}' && exit 1`)
    },
    providerAuth: { claude: { authenticated: false } },
  },
  {
    rule: 'its credentials speak for an older Claude Code',
    // This program prints its version whatever it is asked, so the question about the sign-in gets
    // no usable answer and the file decides.
    prepare() {
      addFile('.claude/.credentials.json')
      programs.install('claude', 'echo 1.0.1')
    },
    providerAuth: { claude: { authenticated: true } },
  },
  {
    rule: 'a key stands in for an empty Codex sign-in',
    // The sign-in file exists but is empty, so its presence alone must not count. The source then
    // names the variable that holds the key.
    prepare() {
      addFile('codex-home/auth.json', '')
      Object.assign(environment, { CODEX_HOME: join(home, 'codex-home'), OPENAI_API_KEY: 'sk-1' })
    },
    providerAuth: { codex: { authenticated: true, source: 'OPENAI_API_KEY' } },
  },
  {
    rule: 'Gemini CLI and Ollama leave a file behind',
    // Codex has neither a file nor a key here, which shows that the other files do not count for
    // it.
    prepare() {
      addFile('.gemini/oauth_creds.json')
      addFile('.ollama/id_ed25519')
    },
    providerAuth: { codex: { authenticated: false }, gemini: { authenticated: true }, ollama: { authenticated: true } },
  },
]
for (const { rule, prepare, providerAuth } of signIns) {
  test(rule, async () => {
    // Has to run inside the test: the home folder and the programs do not exist yet when the table
    // is built.
    prepare()
    assert.partialDeepStrictEqual((await detectors.detectDependencies()).providerAuth, providerAuth)
  })
}

test('without a daemon the program itself lists its models', async () => {
  // `afterEach` stops the daemon again, so `stop` must bear a second call.
  daemon.stop()
  // Imitates the program's table: a heading, then a row in which the model's name is followed by
  // further columns.
  programs.install('ollama', `echo "NAME ID SIZE"; echo "${DEFAULT_OLLAMA_MODEL}  a80c  2.0 GB"`)
  const { defaultOllamaModel } = await detectors.detectDependencies()
  assert.deepEqual(defaultOllamaModel, { model: DEFAULT_OLLAMA_MODEL, present: true, checked: true })
})

/**
 * Separates the records with \r\n and ends without a line break, so the reader must cope with both
 * the extra character and an unfinished last line.
 */
const lines =
  (...records: object[]): Answer =>
  (_call, response) =>
    void response.end(records.map((record) => JSON.stringify(record)).join('\r\n'))
/**
 * 50 of 200 are done, which is the 25 that the cases expect.
 */
const half = { status: 'pulling a1', digest: 'a1', total: 200, completed: 50 }

const pulls = [
  {
    rule: 'a whole download succeeds',
    answer: lines(half, { status: 'success' }),
    last: 'completed',
    percents: [25, 100],
    ok: true,
  },
  {
    rule: 'a download with an error fails, even when the stream goes on',
    answer: lines(half, { error: 'no space left' }, { status: 'cleaning up' }),
    last: 'error',
    percents: [25],
    ok: false,
    error: 'no space left',
  },
  {
    rule: 'a cut-off download fails',
    answer: ((_call, response) => {
      // Breaks the connection only once the first record has been written, so that its 25 percent
      // can still be reported before the failure.
      response.write(`${JSON.stringify(half)}\n`, () => response.destroy())
    }) satisfies Answer,
    last: 'error',
    percents: [25],
    ok: false,
  },
  {
    rule: 'a refused download fails',
    answer: json({ error: 'no' }, 500),
    last: 'error',
    percents: [],
    ok: false,
    error: '{"error":"no"}',
  },
]
// `result` gathers what is left of a case: `ok`, and `error` where one is given. The cut-off
// download names none, so its wording is not checked.
for (const { rule, answer, last, percents, ...result } of pulls) {
  test(rule, async () => {
    programs.install('ollama')
    // The daemon does not know the model yet, so the download is really requested.
    daemon.on('POST api/show', json({}, 404))
    daemon.on('POST api/pull', answer)
    const reports: OllamaPullProgress[] = []
    const pulled = await ollamaModels.pullOllamaModel({ onProgress: (report) => reports.push(report) })
    assert.partialDeepStrictEqual(pulled, result)
    assert.equal(reports.at(-1)?.phase, last)
    // Reports without a percentage are left out. A 0 would stay, because `??` replaces only null
    // and undefined.
    assert.deepEqual(
      reports.flatMap(({ percent }) => percent ?? []),
      percents,
    )
  })
}
