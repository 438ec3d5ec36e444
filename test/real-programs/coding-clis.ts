/**
 * Lets the real coding CLIs work for an agent, against scripted models. To be run by hand when one of them has a new version:
 *
 *   npm install --prefix /tmp/clis @anthropic-ai/claude-code @openai/codex @google/gemini-cli
 *   node_modules/.bin/node test/real-programs/coding-clis.ts /tmp/clis/node_modules/.bin
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { CodexKey } from '../../main/cli/codex-key.ts'
import { CodexThreadUsage } from '../../main/cli/local-runs/codex-thread-usage.ts'
import { LocalExecutors } from '../../main/cli/local-runs/local-executors.ts'
import { CliMcpConfig } from '../../main/cli/mcp-config.ts'
import { CliProcesses } from '../../main/cli/processes/cli-processes.ts'
import { CliShims } from '../../main/cli/processes/cli-shims.ts'
import { ClaudeCodeCuaAdapter } from '../../main/computer-use/loop/claude-code-adapter.ts'
import type { CuaMessage } from '../../main/computer-use/loop/cua-session.ts'
import { CUA_TOOLS } from '../../main/computer-use/loop/cua-tools.ts'
import { JsonRecordFile } from '../../main/files/json-record-file.ts'
import { CliSignIns } from '../../main/programs/cli-sign-ins.ts'
import { LocalPrograms } from '../../main/programs/local-programs.ts'
import { Device, TARVIO } from '../app/device.ts'
import { startScriptedModels } from './scripted-models.ts'

/**
 * Without an argument this is empty, and the CLIs are then looked up in the rest of PATH.
 */
const [, , programsFolder = ''] = process.argv
const log = () => {}
/**
 * Has the form of a session id, but no run here has started it.
 */
const UNKNOWN_SESSION = '11111111-2222-4333-8444-555555555555'

for (const [program, call] of [
  ['claude', 'executeClaudeLocal'],
  ['codex', 'executeCodexLocal'],
  ['gemini', 'executeGeminiLocal'],
] as const) {
  // The steps build on each other: the second run needs the session id of the first, and the
  // numbers of prompts in the answers tell which conversation a run has landed in.
  test(`${program} does a task, goes on with the conversation, uses a tool of Tarvio, and stops`, async (t) => {
    const device = new Device(t)
    device.signIn()
    device.launch(['--tarvio-headless'])
    // The second run calls a tool of the vault, so no run starts before the app's log says that
    // the vault is listening.
    await device.waitForLog('[vault-rpc] listening')
    const models = await startScriptedModels()
    t.after(() => models.close())
    const executors = createExecutors(device.home, models.port)
    const cwd = join(device.home, 'work')
    // One object serves all three executors, hence a flag for each way of switching off the
    // questions before a command; nobody is there to answer them.
    const options = { cwd, dangerouslySkipPermissions: true, dangerouslyBypassApprovals: true }
    const run = (task: string, sessionId: string | null, signal?: AbortSignal) =>
      executors[call](`Task: ${task}`, options, {
        agentId: 'ada',
        agentName: 'Ada',
        sessionId,
        ...(signal && { signal }),
      })

    const first = await run('run: touch made.txt', null)
    assert.equal(first.success, true, first.output)
    assert.ok(existsSync(join(cwd, 'made.txt')))
    // The model counts the prompts in each request, so "2" proves that the first run's prompt came
    // along. `[]` is the result of the search, which the model quotes before the count; the `s`
    // flag lets the pattern reach over line breaks between them.
    const second = await run('call: vault_search {"query":"milk"}', first.sessionId)
    assert.match(second.finalAnswer, /\[\].*Prompts so far: 2\./s)
    // A session that can't be found must not fail the run: the count of 1 shows that a new
    // conversation has begun.
    assert.match((await run('hello', UNKNOWN_SESSION)).finalAnswer, /Prompts so far: 1\.$/)

    const stop = new AbortController()
    // `begun` appears as soon as the shell is at work, and the sleep then holds the command for
    // 300 seconds. Aborting before the file is there could stop the CLI while it still starts,
    // which would say nothing about a running command. The promise is awaited only after the
    // abort, and a stopped run reports `timedOut`.
    const stopped = run('run: touch begun && sleep 300 && touch ended', null, stop.signal)
    while (!existsSync(join(cwd, 'begun'))) await new Promise((resolve) => setTimeout(resolve, 50))
    stop.abort()
    assert.partialDeepStrictEqual(await stopped, { success: false, timedOut: true })
  })
}

test('claude chooses steps on the desktop, one with each answer, and takes none itself', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'tarvio-model-'))
  mkdirSync(join(home, '.claude'))
  // Bash is allowed in the user's own settings, so that the check at the end would notice if
  // Claude Code ran a command by itself.
  writeFileSync(join(home, '.claude/settings.json'), '{ "permissions": { "allow": ["Bash"] } }')
  const models = await startScriptedModels()
  const { programs, cliProcesses } = startPrograms(home, models.port, { ANTHROPIC_AUTH_TOKEN: 'token' })
  const adapter = new ClaudeCodeCuaAdapter({ programs, cliProcesses, homeFolder: home, log })
  t.after(() => {
    adapter.dispose()
    models.close()
  })
  const { signal } = new AbortController()
  // The scripted model turns this into a call of `click` with `{"element_id":"0.1"}` under the
  // name that the MCP server's tools have in Claude Code. The adapter has to hand the call back,
  // not carry it out.
  const messages: CuaMessage[] = [{ role: 'user', content: 'Task: call: click {"element_id":"0.1"}' }]
  const { toolCalls } = await adapter.complete(messages, CUA_TOOLS, { signal })
  assert.deepEqual(
    toolCalls.map(({ name, args }) => [name, args]),
    [['mcp__tarvio_vault__click', { element_id: '0.1' }]],
  )
  // Only the new prompt is added, not the model's answer; a count of 2 shows that the model still
  // knows of the first.
  messages.push({ role: 'user', content: 'Task: and now?' })
  assert.match((await adapter.complete(messages, CUA_TOOLS, { signal })).text ?? '', /Prompts so far: 2\.$/)
  // A shell call comes back as a step like the others, and no file may come of it.
  messages.push({ role: 'user', content: 'Task: run: touch made.txt' })
  assert.equal((await adapter.complete(messages, CUA_TOOLS, { signal })).toolCalls[0]?.name, 'Bash')
  assert.equal(existsSync(join(home, 'made.txt')), false)
})

/**
 * The folder from the command line stands first in PATH, so its CLIs win over installed ones of
 * the same name. `signIn` is spread last and could replace any of the variables before it.
 */
function startPrograms(homeFolder: string, port: number, signIn = {}) {
  const environment = {
    HOME: homeFolder,
    PATH: `${programsFolder}:${process.env.PATH}`,
    ANTHROPIC_BASE_URL: `http://127.0.0.1:${port}`,
    ...signIn,
  }
  const programs = new LocalPrograms({ homeFolder, environment, log })
  const shims = new CliShims(() => homeFolder)
  const cliProcesses = new CliProcesses({ programs, shims, notesFolder: join(homeFolder, 'n'), log })
  return { environment, programs, cliProcesses }
}

/**
 * Claude Code learns the address of the scripted models from its environment, Codex and Gemini
 * from the files written here in their home folder. `wire_api` has to stay "responses", as that is
 * the form in which the scripted model answers Codex.
 */
function createExecutors(homeFolder: string, port: number): LocalExecutors {
  const address = `http://127.0.0.1:${port}`
  const files = {
    '.codex/auth.json': '{}',
    '.codex/config.toml': `model_provider = "scripted"\n[model_providers.scripted]\nname = "scripted"\nbase_url = "${address}/v1"\nwire_api = "responses"\n`,
    '.gemini/oauth_creds.json': '{}',
    '.gemini/.env': `GEMINI_API_KEY=key\nGOOGLE_GEMINI_BASE_URL=${address}\n`,
    '.gemini/settings.json': '{ "security": { "auth": { "selectedType": "gemini-api-key" } } }',
  }
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(homeFolder, path)), { recursive: true })
    writeFileSync(join(homeFolder, path), content)
  }
  // The `user_1` in this path and in TARVIO_CLERK_USER_ID below must stay the same.
  const account = join(homeFolder, '.config/Tarvio/profiles/user_1')
  const { programs, cliProcesses } = startPrograms(homeFolder, port)
  const device = { homeFolder, environment: { TARVIO_CLERK_USER_ID: 'user_1' }, programs }
  const signIns = new CliSignIns(device)
  const providerManager = { getApiKeyForType: () => 'key' }
  return new LocalExecutors({
    accounts: { getAccountUserDataRoot: () => account },
    programs,
    signIns,
    cliProcesses,
    cliMcpConfig: new CliMcpConfig({
      ...device,
      app: { selfCommand: (args) => ({ command: TARVIO, args, env: {} }) },
      vaultEnabled: true,
    }),
    codexKey: new CodexKey({ ...device, providerManager, signIns }),
    codexThreadUsage: new CodexThreadUsage(new JsonRecordFile({ locate: () => join(account, 'usage.json'), log })),
    providerManager,
    creditTracker: { record: () => 0 },
    log,
  })
}
