import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { FakeSystem } from '../../../test/fakes/desktop-shell.ts'
import { FakePrograms } from '../../../test/fakes/local-programs.ts'
import { createProviderManager } from '../../../test/fakes/model-providers.ts'
import { json, startOutside } from '../../../test/fakes/outside.ts'
import { ForeignPortError } from '../../own-port.ts'
import { CliSignIns } from '../../programs/cli-sign-ins.ts'
import { OllamaDaemon } from './ollama-daemon.ts'
import { OllamaSignIn } from './ollama-sign-in.ts'

let home: string
let api: Awaited<ReturnType<typeof startOutside>>
beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'tarvio-ollama-'))
  api = await startOutside()
})
afterEach(() => {
  api.stop()
  rmSync(home, { recursive: true })
})

const inHome = (name: string) => join(home, name)

/** The daemon answers when `isUp` says so. */
function createOllama(isUp: () => boolean) {
  const log: string[] = []
  // Drops the prefix that the daemon puts before its messages, so the tests compare the bare text.
  const write = (line: string) => log.push(line.replace('[ollama-daemon] ', ''))
  const programs = new FakePrograms(home)
  const signIns = new CliSignIns({ homeFolder: home, environment: {}, programs })
  const isOllamaSignedIn = () => signIns.ollama().authenticated
  const providerManager = createProviderManager(home, { isOllamaSignedIn })
  const daemon = new OllamaDaemon({
    programs,
    signIns,
    providerManager,
    // A daemon that is down shows itself as the `TypeError` that `fetch` throws when it cannot
    // connect. An error thrown by `isUp` itself passes through unchanged, which the last test
    // relies on.
    fetch: async (address, options) => {
      if (!isUp()) throw new TypeError('fetch failed')
      return fetch(String(address).replace('http://127.0.0.1:11434', api.base), options)
    },
    logFile: inHome('debug.log'),
    log: write,
  })
  return { daemon, programs, signIns, providerManager, log }
}

test('a daemon that runs is used, and left running at the quit', async () => {
  const { daemon, log } = createOllama(() => true)
  api.on('GET api/version', json({}))
  assert.equal(await daemon.ensureOllamaDaemon(), true)
  daemon.stopOllamaDaemon()
  assert.deepEqual(log, ['already running', 'skipping kill — Tarvio did not start this daemon'])
})

// The file `up` stands for the open port: the script creates it at its start and removes it when
// it is told to end.
test('where none runs one is started, however many ask for it, started anew for another proxy, and ended at the quit', async () => {
  const { daemon, programs, log } = createOllama(() => existsSync(inHome('up')))
  api.on('GET api/version', json({}))
  // No program is installed yet, so the daemon finds nothing to start and answers false.
  assert.equal(await daemon.ensureOllamaDaemon(), false)
  // Prints its argument and process id first, so that a start can be counted in the log file. On
  // SIGTERM it removes `up`, drops its trap and signals itself again; that way the exit is
  // reported with the signal and not with a code.
  programs.install(
    'ollama',
    `echo "$1 as $$"; touch "$HOME/up"; trap 'rm "$HOME/up"; trap - TERM; kill $$' TERM; while :; do sleep 0.05; done`,
  )
  assert.deepEqual(await Promise.all([daemon.ensureOllamaDaemon(), daemon.ensureOllamaDaemon()]), [true, true])
  const starts = () => readFileSync(inHome('debug.log'), 'utf8').match(/^serve as \d+$/gm) ?? []
  const restart = daemon.restartOwnDaemon()
  // Waits until the second process has written its line. The first restart is then still polling
  // for it, and the next restart arrives in the middle of a start.
  while (starts().length < 2) await new Promise((done) => setTimeout(done, 5))
  await Promise.all([restart, daemon.restartOwnDaemon()]) // the user types on
  // Three ids: the first start, shared by two callers, and one for each restart. The second
  // restart waited for the running start, then ended that daemon and began another.
  assert.equal(new Set(starts()).size, 3)
  assert.ok(existsSync(inHome('up')))
  daemon.stopOllamaDaemon()
  // The exit arrives later than the call that asks for it, and its log line is the sign that it
  // has come.
  while (log.at(-1) === 'sending SIGTERM...') await new Promise((done) => setTimeout(done, 5))
  assert.equal(log.at(-1), 'process exited (code=null, signal=SIGTERM)')
})

test("missing cloud models are fetched one by one, and a failure doesn't keep the next one back", async () => {
  const { daemon, log } = createOllama(() => true)
  // The first model is there and is skipped. The 404 holds for the other two, so both are pulled.
  api.on('POST api/show', json({}), json({}, 404))
  // The first pull loses its connection and is logged as failed; the second gets an answer, which
  // leaves no further line.
  api.on('POST api/pull', (_call, response) => void response.destroy(), json({ status: 'success' }))
  await daemon.pullOllamaCloudModels()
  assert.deepEqual(log, [
    'Pulling minimax-m2.7:cloud...',
    'Failed to pull minimax-m2.7:cloud, will retry later',
    'Pulling gemma4:31b-cloud...',
  ])
})

test('the provider offers the models on this machine, and keeps them whatever the daemon says', async () => {
  const { daemon, providerManager } = createOllama(() => true)
  // The entry without a name is filtered out, so two models remain.
  const installed = json({ models: [{ name: 'llama3.1:8b' }, { name: 'qwen3.5:4b' }, {}] })
  // The error status and the `models` that is no list both make the daemon's list null, and a null
  // list leaves the earlier offer in place.
  for (const answer of [installed, json({}, 500), json({ models: 'none' })]) {
    api.on('GET api/tags', answer)
    await daemon.refreshOllamaProviderModels()
    assert.deepEqual(providerManager.listProviders()[0]?.models, ['llama3.1:8b', 'qwen3.5:4b'])
  }
})

test('whether the user has signed in is what Ollama says, which makes its key at its first start', async () => {
  const { daemon, programs, signIns, providerManager } = createOllama(() => true)
  const system = new FakeSystem()
  const signIn = new OllamaSignIn({
    programs,
    signIns,
    ollamaDaemon: daemon,
    openAddress: (url) => system.openAddress(url),
    onSignedIn: () => providerManager.registerOllama(),
  })
  assert.deepEqual(await signIn.runOllamaSignin(), { success: false, error: 'Ollama not installed' })

  mkdirSync(inHome('.ollama'))
  writeFileSync(inHome('.ollama/id_ed25519'), '')
  programs.install('ollama', 'echo "Open https://ollama.com/connect?key=$1 now"')
  const signedOut = json({ error: 'unauthorized' }, 401)
  api.on('GET api/version', json({}))
  api.on('GET api/tags', json({ models: [{ name: 'llama3.1:8b' }] }))
  // Used up in order: the status check below gets the first refusal, the first poll of the sign-in
  // the second, and the poll a second later the name.
  api.on('POST api/me', signedOut, signedOut, json({ name: 'ada' }))
  assert.deepEqual(await signIn.getOllamaInstallStatus(), { installed: true, authenticated: false })
  assert.deepEqual(providerManager.listProviders()[0]?.models, ['llama3.1:8b'])
  assert.deepEqual(await signIn.runOllamaSignin(), { success: true })
  assert.deepEqual(system.handedOver, ['https://ollama.com/connect?key=signin'])
  assert.ok(providerManager.hasModel('qwen3.5:cloud'))

  // A failing program ends the sign-in before any polling, although the user is signed in by now.
  programs.install('ollama', 'exit 1')
  assert.deepEqual(await signIn.runOllamaSignin(), { success: false, error: 'Signin failed' })
})

test('no Ollama is started while another person listens on its port', async () => {
  const { daemon, programs, log } = createOllama(() => {
    throw new ForeignPortError(11434)
  })
  programs.install('ollama', 'exit')
  assert.equal(await daemon.ensureOllamaDaemon(), false)
  // The single line shows that the search for the program was not even begun, though one is
  // installed.
  assert.deepEqual(log, ['another user of this computer listens on port 11434'])
})
