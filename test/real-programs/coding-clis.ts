/**
 * Lets the real coding CLIs work for an agent, against scripted models. To be run by hand when one of them has a new version:
 *
 *   npm install --prefix /tmp/clis @anthropic-ai/claude-code @openai/codex @google/gemini-cli
 *   node_modules/.bin/node test/real-programs/coding-clis.ts /tmp/clis/node_modules/.bin
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { CodexKey } from '../../main/cli/codex-key.ts'
import { CodexThreadUsage } from '../../main/cli/local-runs/codex-thread-usage.ts'
import { LocalExecutors } from '../../main/cli/local-runs/local-executors.ts'
import { CliMcpConfig } from '../../main/cli/mcp-config.ts'
import { CliProcesses } from '../../main/cli/processes/cli-processes.ts'
import { CliShims } from '../../main/cli/processes/cli-shims.ts'
import { JsonRecordFile } from '../../main/files/json-record-file.ts'
import { CliSignIns } from '../../main/programs/cli-sign-ins.ts'
import { LocalPrograms } from '../../main/programs/local-programs.ts'
import { Device, TARVIO } from '../app/device.ts'
import { startScriptedModels } from './scripted-models.ts'

const [, , programsFolder = ''] = process.argv
const UNKNOWN_SESSION = '11111111-2222-4333-8444-555555555555'

for (const [program, call] of [
  ['claude', 'executeClaudeLocal'],
  ['codex', 'executeCodexLocal'],
  ['gemini', 'executeGeminiLocal'],
] as const) {
  test(`${program} does a task, goes on with the conversation, uses a tool of Tarvio, and stops`, async (t) => {
    const device = new Device(t)
    device.signIn()
    device.launch(['--tarvio-headless'])
    await device.waitForLog('[vault-rpc] listening')
    const models = await startScriptedModels()
    t.after(() => models.close())
    const executors = createExecutors(device.home, models.port)
    const cwd = join(device.home, 'work')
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
    const second = await run('call: vault_search {"query":"milk"}', first.sessionId)
    assert.match(second.finalAnswer, /\[\].*Prompts so far: 2\./s)
    assert.match((await run('hello', UNKNOWN_SESSION)).finalAnswer, /Prompts so far: 1\.$/)

    const stop = new AbortController()
    const stopped = run('run: touch begun && sleep 300 && touch ended', null, stop.signal)
    while (!existsSync(join(cwd, 'begun'))) await new Promise((resolve) => setTimeout(resolve, 50))
    stop.abort()
    assert.partialDeepStrictEqual(await stopped, { success: false, timedOut: true })
  })
}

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
  const account = join(homeFolder, '.config/Tarvio/profiles/user_1')
  const log = () => {}
  const environment = { HOME: homeFolder, PATH: `${programsFolder}:${process.env.PATH}`, ANTHROPIC_BASE_URL: address }
  const programs = new LocalPrograms({ homeFolder, environment, log })
  const device = { homeFolder, environment: { TARVIO_CLERK_USER_ID: 'user_1' }, programs }
  const signIns = new CliSignIns(device)
  const providerManager = { getApiKeyForType: () => 'key' }
  return new LocalExecutors({
    accounts: { getAccountUserDataRoot: () => account },
    programs,
    signIns,
    cliProcesses: new CliProcesses({
      programs,
      shims: new CliShims(() => account),
      notesFolder: join(account, 'n'),
      log,
    }),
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
