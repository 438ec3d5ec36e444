/**
 * Has the real Claude Code, Codex and Gemini CLI answer chat tabs, for when one of them has a new version. They must be on PATH:
 *
 *     npm install --prefix /tmp/clis @anthropic-ai/claude-code @openai/codex @google/gemini-cli
 *     PATH="/tmp/clis/node_modules/.bin:$PATH" npm run endure -- coding-clis --rounds 1
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { NormalizedEvent } from '../../window-bridge/chat.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { DEVTOOLS_PORT, findWindow } from '../app/app-window.ts'
import { Device } from '../app/device.ts'
import { startOutside } from '../fakes/outside.ts'
import { anthropic, google, openAi } from './cli-model.ts'
import type { Trial } from './trial.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
declare let told: NormalizedEvent[]

const GONE_WITHIN_MS = 5_000
const ANSWERED_WITHIN_MS = 60_000

const CLIS = {
  claude: {
    start: (tab: string) => tarvio.claudeCodeStart(tab, '~', '', 'sonnet', 'ask'),
    send: (tab: string, text: string) => tarvio.claudeCodeSend(text, tab),
    runsCommands: true,
    /** Its session ends with Stop. */
    remembersAfterStop: false,
  },
  codex: {
    start: (tab: string) => tarvio.codexStart(tab, '', '~', 'gpt-5.5'),
    send: (tab: string, text: string) => tarvio.codexSend(text, tab),
    runsCommands: true,
    remembersAfterStop: true,
  },
  gemini: {
    start: (tab: string) => tarvio.geminiStart(tab, 'gemini-2.5-flash', '', '~'),
    send: (tab: string, text: string) => tarvio.geminiSend(text, tab, { permissionMode: 'full-auto' }),
    runsCommands: false,
    remembersAfterStop: true,
  },
}

export async function run(trial: Trial): Promise<string> {
  const outside = await startOutside()
  trial.after(() => outside.stop())
  outside.on('POST v1/messages', anthropic)
  outside.on('POST v1/responses', openAi)
  outside.on('POST v1beta/models/gemini-2.5-flash:streamGenerateContent', google)
  const device = new Device(trial)
  trial.device = device
  device.signIn()
  signInToClis(device.home, outside.base)
  device.launch([], {
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
    ANTHROPIC_BASE_URL: outside.base,
    ANTHROPIC_API_KEY: 'key',
  })
  const page = await findWindow(trial, '/')
  let answers = 0
  while (trial.nextRound()) {
    for (const name of Object.keys(CLIS) as (keyof typeof CLIS)[]) {
      trial.tell(name)
      signInToClis(device.home, outside.base) // the app has chosen the sign-in with Google meanwhile
      answers += await tryOut(trial, page, name)
    }
  }
  return `${answers} answers`
}

async function tryOut(trial: Trial, page: Page, name: keyof typeof CLIS): Promise<number> {
  const { start, send, runsCommands, remembersAfterStop } = CLIS[name]
  const tab = `${name} ${trial.round}`
  await page.evaluate((tabId) => {
    Object.assign(globalThis, { told: [] })
    tarvio.onEvent((from, event) => {
      if (from !== tabId) return
      told.push(event)
      if (event.type === 'permission_request') void tarvio.respondPermission(tabId, event.questionId, 'allow')
    })
  }, tab)
  const begin = async (text: string) => {
    await page.evaluate('told = []')
    await page.evaluate(`(${start})(${JSON.stringify(tab)})`)
    const isSent = await page.evaluate(`(${send})(${JSON.stringify(tab)}, ${JSON.stringify(text)})`)
    if (isSent !== true) trial.found(`${name} takes no message`, JSON.stringify(isSent))
  }
  const isOver = () => told.some(({ type }) => type === 'task_complete' || type === 'error')
  const ask = async (text: string, expected: RegExp) => {
    await begin(text)
    await page.waitForFunction(isOver, undefined, { timeout: ANSWERED_WITHIN_MS })
    const events = await page.evaluate(() => told)
    const said = events.map((event) => (event.type === 'text_chunk' ? event.text : '')).join('')
    if (!expected.test(said) || events.at(-1)?.type !== 'task_complete') {
      trial.found(`${name} does not answer "${text}" with ${expected}`, JSON.stringify(events).slice(0, 3_000))
    }
  }

  await ask('Keep word-one', /word-one/)
  await ask('Which?', /word-one/)
  if (!runsCommands) return 2
  await ask('Run `echo printed-it`', /printed-it/)
  const seconds = 4_000 + trial.random.below(1_000)
  await begin(`Run \`sleep ${seconds}\``)
  while (!isRunning(`sleep ${seconds}`)) await wait(50)
  await page.evaluate((tabId) => tarvio.stopTab(tabId), tab)
  await wait(GONE_WITHIN_MS)
  if (isRunning(`sleep ${seconds}`)) trial.found(`a command of ${name} goes on after Stop`)
  await ask('Keep word-two', remembersAfterStop ? /word-one.*word-two/ : /word-two/)
  return 4
}

function isRunning(command: string): boolean {
  return spawnSync('pgrep', ['-x', '-f', command]).status === 0
}

/** None of them has an account here: their settings lead them to the scripted model. */
function signInToClis(home: string, address: string) {
  const codexSettings = `model_provider = "scripted"
[model_providers.scripted]
name = "scripted"
base_url = "${address}/v1"
wire_api = "responses"
`
  const files = {
    '.codex/auth.json': '{"OPENAI_API_KEY":"key"}',
    '.codex/config.toml': codexSettings,
    '.gemini/oauth_creds.json': '{}',
    '.gemini/.env': `GEMINI_API_KEY=key\nGOOGLE_GEMINI_BASE_URL=${address}\n`,
    '.gemini/settings.json': '{"security":{"auth":{"selectedType":"gemini-api-key"}}}',
  }
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(home, path)), { recursive: true })
    writeFileSync(join(home, path), content)
  }
}
