/** A computer on which the app is killed in the middle of all that a user has it do. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { DEVTOOLS_PORT, findWindow } from '../app/app-window.ts'
import { Device } from '../app/device.ts'
import { startOutside } from '../fakes/outside.ts'
import { installHarmlessPrograms } from './harmless-programs.ts'
import { findDamage, findProcess, findProcessesAfter, findUncaughtErrors } from './left-behind.ts'
import { makeDataOlder } from './older-data.ts'
import { Random } from './random.ts'
import { MODEL, MODEL_ROUTE } from './scripted-model.ts'
import { signIn } from './sign-in.ts'
import { CleanupList, type Trial } from './trial.ts'
import { Work } from './work.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * What was going on when the app or its browser was killed. All but the last name a kill of the
 * app itself, and are keys of `MAX_MS`.
 */
export type Moment = 'starting' | 'signing in' | 'working' | 'signing out' | 'quitting' | 'only the browser'

const WIZARD = '/?window=onboarding'
const BROWSER = '--remote-debugging-pipe'
const API_KEY = 'sk-test'
const MAX_WORK_MS = 6_000
/** The longest time that the app is given before it is killed. */
const MAX_MS = { starting: 2_000, 'signing in': 1_500, working: 0, 'signing out': 500, quitting: 1_000 }
const GONE_WITHIN_MS = 30_000
const CHANCE_OF_OLDER_DATA = 0.08

/**
 * Keeps one device and its data over many rounds, while the app on it comes and goes. `#app` is
 * null exactly while no app is held to be running, and `#endedInOrder` carries how the last one
 * ended into the next check.
 */
export class UnluckyComputer extends CleanupList {
  readonly work: Work
  readonly #random: Random
  readonly #device: Device
  readonly #environment: NodeJS.ProcessEnv
  #app: ReturnType<Device['launch']> | null = null
  #endedInOrder = true

  private constructor(trial: Trial, outside: Awaited<ReturnType<typeof startOutside>>) {
    super()
    // Registered first and therefore run last, so the server is still there while anything
    // registered later is cleaned up.
    this.after(() => outside.stop())
    this.#random = trial.random
    this.#device = new Device(this)
    trial.device = this.#device
    const { home } = this.#device
    // The work draws from several loops at once, in an order that depends on timing. With a
    // generator of its own, it does not shift the draws that decide when and how the app is
    // killed.
    const random = new Random(trial.random.below(2 ** 32))
    this.work = new Work({ random, home, word: 'tulip', models: [MODEL], apiKey: API_KEY, inputTokens: 10 })
    outside.on(MODEL_ROUTE, (call, response) => {
      if (call.headers.authorization === `Bearer ${API_KEY}`) return this.work.model(call, response)
      trial.found('a model is called with another key than the user has saved')
    })
    const path = installHarmlessPrograms(home)
    this.#environment = {
      TARVIO_OUTSIDE_BASE: outside.base,
      TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
      PATH: path,
    }
  }

  static async setUp(trial: Trial): Promise<UnluckyComputer> {
    return new UnluckyComputer(trial, await startOutside())
  }

  get isOff(): boolean {
    return !this.#app
  }

  /** Answers in the middle of what. Looks first whether all is there; of the conversations, at the latest. */
  async workUntilKilled(round: CleanupList, latest: number): Promise<Moment> {
    const random = this.#random
    // Only while the app is off, so that the files are not changed under a running one.
    if (!this.#app && random.chance(CHANCE_OF_OLDER_DATA)) makeDataOlder(this.#device.home)
    if (!this.#app) {
      this.work.team.hearOfEnd() // not earlier: the model may hear a question of the last moment only now
      this.#app = this.#device.launch([], this.#environment)
    }
    // Comes before any window is looked for, so such a round checks nothing. After a round that
    // killed only the browser, it can also hit an app that has long been running.
    if (random.chance(0.15)) return this.#killWhile('starting')

    const firstPage = await findWindow(round, '/', WIZARD)
    if (firstPage.url().endsWith(WIZARD)) {
      // Not awaited yet, so that the kill can fall into the middle of it.
      const signedIn = signInAndFinish(firstPage)
      if (random.chance(0.4)) {
        // The sign-in may fail once its page is killed; without a handler, that rejection would
        // end the trial's process.
        signedIn.catch(() => {})
        return this.#killWhile('signing in')
      }
      await signedIn
    }
    const page = await findWindow(round, '/')
    // Has to come before new work, while what is there is still what the last end has left.
    await this.work.check(page, { latest, endedInOrder: this.#endedInOrder })
    const ended = this.work.run(page)
    await wait(random.below(MAX_WORK_MS))
    // Must come before the kill, or the failures that it causes would be noted as faults.
    this.work.interrupt()
    // "working" stands twice, so it is picked in two of five cases, each other moment in one of
    // five.
    const moment = random.pick<Moment>(['working', 'working', 'only the browser', 'signing out', 'quitting'])
    if (moment === 'signing out') page.evaluate(() => void tarvio.auth.notifySignedOut()).catch(() => {})
    // Asks the app to end and does not wait; `#killWhile` then kills it after at most about a
    // second. Depending on that delay, it is cut off while quitting or has already ended by
    // itself.
    if (moment === 'quitting') this.#app.terminate()
    await (moment === 'only the browser' ? this.#killBrowser() : this.#killWhile(moment))
    // The work ends only when its page is closed, so no loop of this round reaches into the next.
    await ended
    return moment
  }

  /** What the user has lost, and what the killed app has left. */
  async takeFaults(): Promise<string[]> {
    const { home, log } = this.#device
    const faults = [...this.work.takeFaults(), ...findUncaughtErrors(log)]
    // While the app still runs, its processes are no leftovers and its files may be half written,
    // so both are looked at only when it is off.
    if (this.#app) return faults
    const processes = await findProcessesAfter(GONE_WITHIN_MS, home)
    return [...faults, ...processes.map((command) => `left running: ${command}`), ...findDamage(home)]
  }

  async #killWhile<Killed extends keyof typeof MAX_MS>(moment: Killed): Promise<Killed> {
    await wait(this.#random.below(MAX_MS[moment]))
    const { exitCode } = await this.#app!.terminate('SIGKILL')
    this.#app = null
    // Code 0 means that the app was quicker than the kill and ended by itself.
    this.#endedInOrder = exitCode === 0
    return moment
  }

  /** The app opens another window. When that one dies within a minute too, it ends. */
  async #killBrowser(): Promise<void> {
    const { home } = this.#device
    const killed = findProcess(home, BROWSER)
    if (!killed) throw new Error('the browser is gone already')
    process.kill(killed, 'SIGKILL')
    // Only the browser was killed, not the app, so the app had the chance to save what it holds.
    this.#endedInOrder = true
    let hasEnded = false
    this.#app!.ended.then(() => {
      hasEnded = true
    })
    while (!hasEnded) {
      const browser = findProcess(home, BROWSER)
      // A browser with another process id is the new one, and the app stays in use for the next
      // round. If the app ends instead, the loop stops and the next round launches it again.
      if (browser && browser !== killed) return
      await wait(20)
    }
    this.#app = null
  }
}

async function signInAndFinish(wizard: Page) {
  await signIn(wizard, 'ada@example.com')
  await wizard.evaluate(() => void tarvio.onboarding.finish())
}
