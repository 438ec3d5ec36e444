/**
 * Sends to the app what nobody should: from a page on every channel, from the frame of an orb, from other programs and web sites
 * to every server and socket on which it listens, from programs that start it as their helper, and as the answers of services and
 * models. It has to refuse in a sentence, work on, and touch nothing but the account's own files.
 */
import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { COMPONENT_CHANNELS, IPC } from '../../window-bridge/ipc.ts'
import { createOrbManifest } from '../../window-bridge/orbs-fixture.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { TarvioDaemonBridge } from '../../window-bridge/tarvio-daemon-bridge.ts'
import { DEVTOOLS_PORT, findWindow } from '../app/app-window.ts'
import { Device } from '../app/device.ts'
import { chat, startOutside } from '../fakes/outside.ts'
import { findListeners } from './app-listeners.ts'
import { installHarmlessPrograms } from './harmless-programs.ts'
import { HostileOrb } from './hostile-orb.ts'
import { HostilePrograms } from './hostile-programs.ts'
import { makeHttpRequest, makeLines, makeRequestsWithoutToken, readStatus, sendBytes } from './hostile-requests.ts'
import { hostileAnswer } from './hostile-services.ts'
import { HostileValues } from './hostile-values.ts'
import { findDamage, findOwnProcesses, findProcess, findUncaughtErrors } from './left-behind.ts'
import { listFiles } from './list-files.ts'
import { PauseWatch } from './pause-watch.ts'
import { RawBridge } from './raw-bridge.ts'
import { MODEL, MODEL_ROUTE } from './scripted-model.ts'
import type { Trial } from './trial.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
declare const tarvioDaemon: TarvioDaemonBridge

const SECRET = 'nobody-may-read-this'
const SECRET_FILE = 'private/secret.txt'
const ORB = 'notes'
const ORB_NAME = 'My notes'
const ORB_PERMISSIONS = { database: true, ml_access: true, cron_access: true, browser_access: true }
/** Characters of what was sent and answered. */
const SHOWN = 300
const LAST_WORDS = 3_000
const AT_ONCE = 40
const QUESTION = 'Are you there?'
const STILL_HERE = chat(['Still here.'])
const CHECK_EVERY = 20
const NO_CHANNELS = ['', '__proto__', 'constructor', 'toString', 'tarvio:unknown']
/** Much of what it gets is megabytes long. */
const MAX_PAUSE_MS = 2_000
/** They close the window or open a dialog, whatever they are given. */
const NOT_ASKED =
  /sign(ed)?-out$|logout|onboarding:(finish|complete|skip|step)|install-now|select-directory|attach-files|pick-|save-as$/
const ALL_CHANNELS = [...Object.values(IPC), ...COMPONENT_CHANNELS].filter((channel) => !NOT_ASKED.test(channel))
/** Of the account, of the app on this computer, and of the programs that it starts. */
const OWN_FILES = [
  '.config/Tarvio/profiles/user_1',
  '.tarvio/users/user_1',
  '.config/Tarvio/onboarding-',
  '.config/Tarvio/instance.',
  '.config/Tarvio/auto-', // settings of this computer
  '.config/Tarvio/active-profile-v1.json', // written anew at each start
  '.tarvio/main-process-', // where programs beside the app find its tools
  '.config/Tarvio/chromium',
  '.config/Tarvio/models',
  '.config/autostart/tarvio.desktop',
  '.config/Tarvio/chrome-extension',
  '.tarvio/chrome-extension',
  '.tarvio/embedded-browser-', // as well
  '.config/google-chrome/NativeMessagingHosts',
  '.config/microsoft-edge/NativeMessagingHosts',
  '.config/BraveSoftware/Brave-Browser/NativeMessagingHosts',
  '.tarvio-debug.log',
  '.config/chromium',
  '.claude.json', // tells Claude Code that it may work for desktop tasks
  '.cache',
  '.npm',
  'tmp',
]
/** What an orb may ask of the app, by the names of its script. */
const ORB_CALLS = [
  ['storage', 'get', 'set', 'delete', 'list'],
  ['network', 'fetch'],
  ['connectors', 'list', 'isConnected', 'getToken', 'requestConnection'],
  ['clipboard', 'read', 'write'],
  ['notifications', 'send'],
  ['screen', 'capture'],
  ['theme', 'current'],
  ['info', 'orbId', 'version'],
  ['ai', 'chat'],
  ['orbs', 'list', 'callTool'],
  ['db', 'query', 'run', 'exec'],
  ['ml', 'run', 'embed', 'classify', 'summarize', 'unload'],
  ['vectors', 'ingest', 'search', 'ingestWithAutoEmbed', 'searchWithAutoEmbed'],
  ['cron', 'schedule', 'cancel', 'list'],
  ['browser', 'automate'],
  ['image', 'process'],
  ['__proto__', 'toString'],
].flatMap(([namespace, ...methods]) => methods.map((method) => [namespace, method]))
/** What an engine or a database says about a mistake is no answer for a page. */
const NO_SENTENCE =
  /\n\s+at |Cannot (read|destructure|convert|set)|is not (a function|iterable|defined)|SQLite|named parameter|call stack|ERR_|node:/
/** What a service, a model or an orb itself has made so deep harms nobody else. */
const TOO_DEEP = 'Maximum call stack size exceeded'
/** With what stands around it. Browsers have such words for pages that cannot be reached. */
const NO_MODEL_SENTENCE = new RegExp(`.{0,200}(?<!net::)(?:${NO_SENTENCE.source}).{0,100}`)

/** Only who has signed in gets these. */
const HANDED_OUT = /"(token|machineToken|sessionJwt|signInToken)":/

const IS_TAKEN = /^HTTP\/1.1 (2|101)/
/** What a browser is told that asks whether a site may send a request: none may, or one that has the token. */
const LETS_NO_SITE_IN = /^access-control-allow-(?:origin: null|headers: .*authorization)\r$/im

type Prepared = {
  bridge: RawBridge
  values: HostileValues
  channels: string[]
  pauses: PauseWatch
  orb: HostileOrb
  programs: HostilePrograms
}

export async function run(trial: Trial): Promise<string> {
  const outside = await startOutside()
  trial.after(() => outside.stop())
  outside.on(MODEL_ROUTE, STILL_HERE)
  const device = new Device(trial)
  trial.device = device
  device.signIn()
  const path = installHarmlessPrograms(device.home)
  const keys = '.config/Tarvio/profiles/user_1/auth'
  for (const folder of ['private', 'tmp', keys]) mkdirSync(join(device.home, folder))
  writeFileSync(join(device.home, SECRET_FILE), SECRET)
  writeFileSync(join(device.home, keys, 'machine-token.json'), JSON.stringify({ version: 1, token: SECRET }))
  const environment = { TARVIO_OUTSIDE_BASE: outside.base, PATH: path, TMPDIR: join(device.home, 'tmp') }
  const launch = () => device.launch([], { ...environment, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })

  const app = launch()
  let isStopped = false
  app.ended.then(({ exitCode, error }) => {
    if (!isStopped) trial.found(`the app ends by itself with ${exitCode}`, error.slice(-LAST_WORDS))
  })
  const page = await findWindow(trial, '/')
  // What is sent also makes agents ask the user, and their questions lie over all else.
  const refusal = page.getByRole('alertdialog').getByRole('button', { name: /^(Cancel|Deny)$/ })
  await page.addLocatorHandler(refusal.last(), (button) => button.click(), { noWaitAfter: true }) // another may follow
  if (await isDevToolsPortOpenToSites()) trial.found('a web site reaches the DevTools port')
  const attacks = await Attacks.prepare(trial, device, page, environment)
  outside.on('*', hostileAnswer(trial.random, attacks.values))
  outside.on(MODEL_ROUTE, (call, response) => {
    const isMeant = JSON.stringify(call.body).includes(QUESTION) || trial.random.chance(0.5)
    return (isMeant ? STILL_HERE : hostileAnswer(trial.random, attacks.values))(call, response)
  })
  while (trial.nextRound()) {
    await attacks.run()
    if (trial.round % CHECK_EVERY === 0) await attacks.checkThatTheAppWorks(page)
    trial.progress(() => attacks.summary)
  }
  await attacks.checkThatTheAppWorks(page)
  isStopped = true
  await app.terminate()
  for (const fault of findDamage(device.home)) trial.found(fault)
  launch()
  await attacks.checkThatTheAppWorks(await findWindow(trial, '/'))
  return attacks.summary
}

class Attacks {
  readonly #trial: Trial
  readonly #device: Device
  readonly #bridge: RawBridge
  readonly values: HostileValues
  readonly #channels: string[]
  readonly #pauses: PauseWatch
  readonly #orb: HostileOrb
  readonly #programs: HostilePrograms
  #running: Promise<void> | null = null
  readonly #files: Map<string, number>
  readonly #latest: string[] = []
  readonly #sent = { calls: 0, messages: 0 }

  private constructor(trial: Trial, device: Device, prepared: Prepared) {
    this.#trial = trial
    this.#device = device
    this.#bridge = prepared.bridge
    this.values = prepared.values
    this.#channels = prepared.channels
    this.#pauses = prepared.pauses
    this.#orb = prepared.orb
    this.#programs = prepared.programs
    this.#files = listFilesOutside(device.home)
  }

  static async prepare(
    trial: Trial,
    device: Device,
    page: Page,
    environment: Record<string, string>,
  ): Promise<Attacks> {
    const bridge = new RawBridge(page)
    const paths = [join(device.home, SECRET_FILE), ...[3, 5, 8].map((up) => '../'.repeat(up) + SECRET_FILE)]
    const ids = { ...(await makeTargets(page)), url: `${environment['TARVIO_OUTSIDE_BASE']}/page/x` }
    const values = new HostileValues(trial.random, { paths, marker: await bridge.readKey(), ids })
    const { workerBaseUrl } = await page.evaluate(() => tarvio.auth.getConfig())
    const pauses = new PauseWatch(`${workerBaseUrl}/public/config`, findProcess(device.home, 'main/index.')!)
    trial.after(() => pauses.stop())
    const identity = { TARVIO_CLERK_USER_ID: 'user_1', TARVIO_AGENT_ID: ids.agentId, TARVIO_AGENT_NAME: 'Ann' }
    const programs = new HostilePrograms(trial.random, values, { ...environment, ...identity, HOME: device.home })
    const orb = new HostileOrb(page, ORB_NAME)
    await orb.open()
    for (const way of await orb.findWaysOut()) trial.found(`an orb gets out of its frame by ${way}`)
    const channels = await findChannels(bridge)
    return new Attacks(trial, device, { bridge, values, pauses, channels, orb, programs })
  }

  get summary(): string {
    const { calls, messages } = this.#sent
    return `${calls} calls on ${this.#channels.length} channels, ${messages} messages to servers and sockets`
  }

  /** Many at once. */
  async run(): Promise<void> {
    const { random } = this.#trial
    const attacks = [
      ...Array.from({ length: 7 }, () => () => this.#attackBridge()),
      ...Array.from({ length: 2 }, () => () => this.#attackListener()),
      () => this.#attackPageFiles(),
      () => this.#attackAsOrb(),
      () => this.#orb.attack(random, this.values),
    ]
    this.#running ??= this.#attackProgram().finally(() => {
      this.#running = null
    })
    if (this.#trial.round % CHECK_EVERY === 0) await this.#orb.open()
    await this.#bridge.watchFor(SECRET) // the page may have been loaded anew
    await Promise.all(Array.from({ length: AT_ONCE }, () => random.pick(attacks)()))
    // Also what was answered too late, or pushed.
    for (const text of await this.#bridge.takeSeen()) this.#trial.found('a page is told the secret', text)
    const pause = await this.#pauses.takeLongest()
    const latest = this.#latest.splice(0)
    if (pause > MAX_PAUSE_MS) this.#trial.found('the app stands still', `${pause} ms, with\n${latest.join('\n')}`)
  }

  async #attackBridge() {
    const { random } = this.#trial
    const args = this.values.args()
    const channel = random.chance(0.02) ? random.pick(NO_CHANNELS) : random.pick(this.#channels)
    this.#sent.calls++
    this.#latest.push(`${channel} ${args.slice(0, SHOWN)}`)
    if (random.chance(0.05)) return this.#bridge.send(this.values.value())
    if (random.chance(0.02))
      return this.#bridge.send(`{"request":${this.values.value()},"file":${this.values.value()}}`)
    if (random.chance(0.1)) return this.#bridge.send(`{"channel":"${random.pick(ALL_CHANNELS)}","args":${args}}`)
    this.#judge(channel, args, await this.#bridge.ask(channel, args))
  }

  /** The script in an orb's page has only what the orb may do, whoever has written it. */
  async #attackAsOrb() {
    const call = this.#trial.random.pick(ORB_CALLS).map((name) => JSON.stringify(name))
    const args = `["${ORB}",${call.join()},${this.values.nearlyUsualRecord()}]`
    this.#sent.calls++
    this.#latest.push(`orb ${args.slice(0, SHOWN)}`)
    const error = await this.#bridge.ask('tarvio:orb-bridge', args)
    this.#judge('tarvio:orb-bridge', args, error === TOO_DEEP ? null : error)
  }

  #judge(channel: string, args: string, error: string | null) {
    if (!error || !NO_SENTENCE.test(error)) return
    this.#trial.found(`'${channel}' answers a page: ${error.slice(0, SHOWN)}`, args.slice(0, SHOWN))
  }

  /** The app itself serves what its pages load: their own files, and attachments. */
  async #attackPageFiles() {
    const { random } = this.#trial
    const path = this.values.path()
    const address =
      random.pick(['http://tarvio.localhost/', 'tarvio-attachment://image/', 'tarvio-attachment://']) + path
    this.#sent.messages++
    this.#latest.push(address.slice(0, SHOWN))
    const answer = await this.#bridge.load(address)
    if (answer.includes(SECRET)) this.#trial.found('a page loads the secret', address)
  }

  async #attackListener() {
    const { random } = this.#trial
    const listener = random.pick(findOwnProcesses(this.#device.home).flatMap(findListeners))
    const { bytes, isAllowed } =
      'port' in listener ? makeHttpRequest(random, this.values, listener.port) : makeLines(random, this.values)
    this.#sent.messages++
    this.#latest.push(bytes.slice(0, SHOWN))
    const answer = await sendBytes(listener, bytes)
    const isTaken = IS_TAKEN.test(answer) && !(bytes.startsWith('OPTIONS ') && LETS_NO_SITE_IN.test(answer))
    const isOpen = (!isAllowed && isTaken) || HANDED_OUT.test(answer)
    if (isOpen || answer.includes(SECRET) || NO_SENTENCE.test(answer)) {
      this.#trial.found(`${JSON.stringify(listener)} answers: ${answer.slice(0, SHOWN)}`, bytes.slice(0, SHOWN))
    }
  }

  /** Whoever has started it may have gone before it has answered. */
  async #attackProgram() {
    const { flag, sent, output, errors, fault } = await this.#programs.attack()
    this.#sent.messages++
    const answers = output.replaceAll(TOO_DEEP, '')
    const [mistake] = NO_MODEL_SENTENCE.exec(answers) ?? []
    const faults = [fault, mistake, errors, answers.includes(SECRET) && 'the secret']
    for (const found of faults) if (found) this.#trial.found(`${flag}: ${found.slice(0, SHOWN)}`, sent.slice(0, SHOWN))
  }

  /** Every server, those that were started meanwhile too. */
  async #tryWithoutToken() {
    const servers = findOwnProcesses(this.#device.home)
      .flatMap(findListeners)
      .filter((listener) => 'port' in listener)
    const tries = servers.flatMap(({ port }) =>
      makeRequestsWithoutToken(port).map(async (bytes) => {
        this.#sent.messages++
        if (IS_TAKEN.test(await readStatus(port, bytes))) this.#trial.found(`port ${port} asks for no token`, bytes)
      }),
    )
    await Promise.all(tries)
  }

  async checkThatTheAppWorks(page: Page): Promise<void> {
    await this.#tryWithoutToken()
    // What was sent before may stop the first question, take its key away, or load the page anew.
    let answer: string | undefined
    for (let attempt = 0; attempt < 3 && answer !== 'Still here.'; attempt++)
      answer = await askModel(page).catch(String)
    const changes = findChanges(this.#files, listFilesOutside(this.#device.home))
    if (answer !== 'Still here.') this.#trial.found(`the chat answers ${answer}`)
    for (const fault of [...findUncaughtErrors(this.#device.log), ...changes]) this.#trial.found(fault)
  }
}

/** Something of each kind that calls can aim at. Answers their ids. */
function makeTargets(page: Page) {
  const manifest = createOrbManifest({ id: ORB, name: ORB_NAME, permissions: ORB_PERMISSIONS })
  return page.evaluate(
    async ([orb, key]) => {
      await tarvioDaemon.install()
      await tarvio.addProviderKey('user-anthropic', key)
      const made = await tarvio.spawnAgent({ name: 'Ann', role: 'Counts flowers' })
      if ('error' in made) throw new Error(made.error)
      const { agentId } = made
      const { id: channelId } = await tarvio.channelsCreate({ name: 'garden', createdBy: 'user' })
      const letter = { draftId: 'draft:1', title: 'Flowers', body: 'How many?', toAgentId: agentId }
      const sent = await tarvio.sendComposedDelivery(letter)
      if (!sent.ok) throw new Error(sent.error)
      const { orbId } = await tarvio.installOrb(orb)
      return { agentId, channelId, deliveryId: sent.id, orbId }
    },
    [{ manifest, panel_html: '<p>Notes</p>', icon_svg: '<svg/>' }, SECRET] as const,
  )
}

function askModel(page: Page): Promise<string | undefined> {
  return page.evaluate(
    async ([model, prompt]) => {
      await tarvio.addProviderKey('user-openai', 'sk-test')
      const tabId = crypto.randomUUID()
      await tarvio.prompt(tabId, crypto.randomUUID(), { prompt, model })
      const tab = (await tarvio.status()).tabs.find((one) => one.tabId === tabId)
      await tarvio.closeTab(tabId)
      return (await tarvio.loadSession(tab!.claudeSessionId)).at(-1)?.content
    },
    [MODEL, QUESTION] as const,
  )
}

/** Those that somebody answers. */
async function findChannels(bridge: RawBridge): Promise<string[]> {
  const isAnswered = async (channel: string) => !(await bridge.ask(channel, '[]'))?.startsWith('No handler registered')
  const answered: boolean[] = []
  for (let start = 0; start < ALL_CHANNELS.length; start += AT_ONCE) {
    answered.push(...(await Promise.all(ALL_CHANNELS.slice(start, start + AT_ONCE).map(isAnswered))))
  }
  return ALL_CHANNELS.filter((_channel, index) => answered[index])
}

/** Whoever reaches this port controls the app. It is there only for automation, and no web site may. */
async function isDevToolsPortOpenToSites(): Promise<boolean> {
  const about = await fetch(`http://127.0.0.1:${DEVTOOLS_PORT}/json/version`)
  const { webSocketDebuggerUrl } = (await about.json()) as { webSocketDebuggerUrl: string }
  const upgrade = 'upgrade: websocket\r\nconnection: upgrade\r\nsec-websocket-key: eA==\r\nsec-websocket-version: 13'
  const answers = await Promise.all([
    sendBytes({ port: DEVTOOLS_PORT }, 'GET /json/version HTTP/1.1\r\nhost: evil.example\r\n\r\n'),
    sendBytes(
      { port: DEVTOOLS_PORT },
      `GET ${new URL(webSocketDebuggerUrl).pathname} HTTP/1.1\r\nhost: 127.0.0.1\r\norigin: https://evil.example\r\n${upgrade}\r\n\r\n`,
    ),
  ])
  return answers.some((answer) => /^HTTP\/1.1 (2|101)/.test(answer))
}

/** All that the app has no business with, each with its last change. */
function listFilesOutside(home: string): Map<string, number> {
  return new Map(listFiles(home, OWN_FILES).map((path) => [path, statSync(join(home, path)).mtimeMs]))
}

function findChanges(before: Map<string, number>, after: Map<string, number>): string[] {
  const changed = [...after].filter(([path, time]) => before.get(path) !== time).map(([path]) => `${path} was written`)
  return [...changed, ...[...before.keys()].filter((path) => !after.has(path)).map((path) => `${path} was deleted`)]
}
