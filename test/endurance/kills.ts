/**
 * Kills the app, or its browser alone, at random moments: while it starts, chats with tools, saves and searches. After each
 * start all that it had confirmed must be there, and the conversations must go on.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { DEVTOOLS_PORT, findWindow } from '../app/app-window.ts'
import { Device } from '../app/device.ts'
import { startOutside } from '../fakes/outside.ts'
import { findDamagedFiles, findProcess, findProcessesAfter } from './left-behind.ts'
import { Random } from './random.ts'
import { MODEL, MODEL_ROUTE } from './scripted-model.ts'
import { CleanupList, type Trial } from './trial.ts'
import { Work } from './work.ts'

type App = ReturnType<Device['launch']>

const BROWSER = '--remote-debugging-pipe'
const LONGEST_START_MS = 900
const LONGEST_WORK_MS = 2_500
const GONE_WITHIN_MS = 5_000
/** Each is used for a few dozen rounds, so that first starts are killed too. */
const CHANCE_OF_NEW_COMPUTER = 0.03
/** Reading all conversations takes its time, so in most rounds the latest must do. */
const READ_ALL_EVERY = 20
const LATEST = 10

export async function run(trial: Trial): Promise<string> {
  const { random } = trial
  const kills = { starting: 0, working: 0, browser: 0 }
  let answers = 0
  let computer = await setUpComputer(trial)
  let app: App | null = null
  trial.after(() => computer.cleanUp())
  while (trial.nextRound()) {
    if (!app && random.chance(CHANCE_OF_NEW_COMPUTER)) {
      await computer.cleanUp()
      computer = await setUpComputer(trial)
    }
    const { home, work, launch } = computer
    const round = new CleanupList()
    app ??= launch()
    if (random.chance(0.15)) {
      await wait(random.below(LONGEST_START_MS))
      kills.starting++
      app = await kill(app)
    } else {
      const page = await findWindow(round, '/')
      await work.check(page, trial.round % READ_ALL_EVERY === 0 ? Number.POSITIVE_INFINITY : LATEST)
      const ended = work.run(page)
      await wait(random.below(LONGEST_WORK_MS))
      if (random.chance(0.25)) {
        kills.browser++
        app = await killBrowser(app, home)
      } else {
        kills.working++
        app = await kill(app)
      }
      await ended
      answers += work.takeAnswers()
    }
    await round.cleanUp()
    for (const fault of [...work.takeFaults(), ...(app ? [] : await findWhatIsLeft(home))]) trial.found(fault)
    trial.progress(() => `${JSON.stringify(kills)}, ${answers} answers`)
  }
  const { starting, working, browser } = kills
  return `${starting} kills at the start, ${working} at work, ${browser} of the browser; ${answers} answers`
}

async function setUpComputer(trial: Trial) {
  const cleanups = new CleanupList()
  const outside = await startOutside()
  cleanups.after(() => outside.stop())
  const device = new Device(cleanups)
  trial.device = device
  device.signIn()
  const work = new Work({
    random: new Random(trial.random.below(2 ** 32)),
    home: device.home,
    word: 'tulip',
    models: [MODEL],
    apiKey: 'sk-test',
    inputTokens: 10,
  })
  outside.on(MODEL_ROUTE, work.model)
  const environment = { TARVIO_OUTSIDE_BASE: outside.base, TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` }
  return {
    home: device.home,
    work,
    launch: () => device.launch([], environment),
    cleanUp: () => cleanups.cleanUp(),
  }
}

async function kill(app: App): Promise<null> {
  await app.terminate('SIGKILL')
  return null
}

/** The app opens another window. When that one dies within a minute too, it ends. */
async function killBrowser(app: App, home: string): Promise<App | null> {
  const killed = findProcess(home, BROWSER)!
  process.kill(killed, 'SIGKILL')
  let hasEnded = false
  app.ended.then(() => {
    hasEnded = true
  })
  while (!hasEnded) {
    const browser = findProcess(home, BROWSER)
    if (browser && browser !== killed) return app
    await wait(20)
  }
  return null
}

async function findWhatIsLeft(home: string): Promise<string[]> {
  const processes = await findProcessesAfter(GONE_WITHIN_MS, home)
  const files = ['.config/Tarvio/profiles', '.tarvio/users'].flatMap((folder) => findDamagedFiles(join(home, folder)))
  return [...processes.map((command) => `left running: ${command}`), ...files.map((fault) => `damaged: ${fault}`)]
}
