/**
 * Two people use the app on one computer in turn. Each signs out at any moment, also in the middle of an answer, or the other
 * simply signs in. A word stands in all that belongs to the one, and must never be found where the other works.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { DEVTOOLS_PORT, findWindow } from '../app/app-window.ts'
import { Device } from '../app/device.ts'
import { type Answer, type Call, json, startOutside } from '../fakes/outside.ts'
import { findInPage, findInVault, findMisplaced, showAround } from './account-traces.ts'
import { installHarmlessPrograms } from './harmless-programs.ts'
import { findProcessesAfter } from './left-behind.ts'
import { listFiles } from './list-files.ts'
import { Random } from './random.ts'
import { RawBridge } from './raw-bridge.ts'
import { MODEL, MODEL_ROUTE } from './scripted-model.ts'
import { isStillGood, type SignedIn, signIn, signInInBrowser, tellSignedIn } from './sign-in.ts'
import { CleanupList, type Trial } from './trial.ts'
import { Work } from './work.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MAX_WORK_MS = 4_000
/** An endpoint is asked before it is saved, and the user may be gone when it answers. */
const MAX_TEST_MS = 1_000
const LATEST = 10
const NOTES_TRIED = 5
/** How long what an account has started may take to end, once nobody is signed in. */
const GONE_WITHIN_MS = 5_000

type User = ReturnType<typeof createUser>
type Leaving = 'signs out' | 'is replaced' | 'app is killed'

export async function run(trial: Trial): Promise<string> {
  const { random } = trial
  const device = new Device(trial)
  trial.device = device
  const users = [createUser('zinnia', 11, device.home, random), createUser('quokka', 22, device.home, random)]
  const otherThan = (user: User) => users.find((other) => other !== user)!
  /** Who has left: nothing may work for them. */
  const gone = new Set<User>()
  const outside = await startModels(trial, users, gone)
  const path = installHarmlessPrograms(device.home)
  const launch = () =>
    device.launch([], {
      TARVIO_OUTSIDE_BASE: outside.base,
      TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
      PATH: path,
    })

  /** What the other's model wrote for them lately. */
  const listNotes = ({ word }: User) =>
    listFiles(device.home, ['.', 'programs'])
      .filter((path) => path.startsWith(`notes/${word}`))
      .slice(-NOTES_TRIED)
      .map((path) => join(device.home, path))

  /** Looks at all that the page can know. */
  async function search(page: Page, other: User) {
    const found = await findInPage(page, other.word)
    if (found) trial.found('a page finds what belongs to the other account', found)
    const known = await findInVault(device.home, other.word)
    if (known) trial.found('a coding CLI finds what belongs to the other account', known)
    for (const path of listNotes(other)) {
      const text = await page.evaluate((note) => tarvio.extractFileText(note), path)
      if (text !== null) trial.found('a page reads a file that the other user was given', path)
    }
    const costs = await page.evaluate(() => tarvio.getUsageEntries(100_000))
    if (costs.some(({ inputTokens }) => inputTokens === other.inputTokens)) {
      trial.found('a call of the other account stands among the costs')
    }
  }

  const addEndpoint = (page: Page, { apiKey }: User, modelId: string) => {
    const endpoint = { name: modelId, baseUrl: `${outside.base}/endpoint`, apiKey, modelId, force: true }
    return page.evaluate((added) => tarvio.customApiAdd({ ...added, providerType: 'openai-compatible' }), endpoint)
  }

  const counts: Record<Leaving, number> = { 'signs out': 0, 'is replaced': 0, 'app is killed': 0 }
  let answers = 0
  let app = launch()
  let signedIn: User | null = null
  /** The other user, who has signed in in the browser already; forgotten when the app is killed. */
  let next: SignedIn | null = null
  let wasKilled = false
  while (trial.nextRound()) {
    const round = new CleanupList()
    if (!signedIn) {
      const wizard = await findWindow(round, '/?window=onboarding')
      for (const user of users) gone.add(user)
      for (const command of await findProcessesAfter(GONE_WITHIN_MS, join(device.home, '.tarvio/users'))) {
        trial.found('a process of an account runs on after the sign-out', command)
      }
      signedIn = random.pick(users)
      gone.delete(signedIn)
      signedIn.work.team.hearOfEnd() // not earlier: the model may hear a question of the last moment only now
      next = await signInInBrowser(wizard, otherThan(signedIn).email)
      await signIn(wizard, signedIn.email)
      await wizard.evaluate(() => void tarvio.onboarding.finish())
    }
    const user: User = signedIn
    const other = otherThan(user)
    const page = await findWindow(round, '/')
    const bridge = new RawBridge(page)
    await bridge.watchFor(other.word)
    await search(page, other)
    if (!(await page.evaluate(() => tarvio.customApiList())).length) await addEndpoint(page, user, user.ownModel)
    await user.work.check(page, { latest: LATEST, endedInOrder: !wasKilled })
    const ended = user.work.run(page)
    await wait(random.below(MAX_WORK_MS))
    await search(page, other)
    for (const text of await bridge.takeSeen()) trial.found('a page is told of the other account', text)
    addEndpoint(page, user, `${user.word}-${trial.round}`).catch(() => {}) // the user leaves before it is answered

    const leaving = random.pick<Leaving>([
      'signs out',
      next && isStillGood(next) ? 'is replaced' : 'signs out',
      'app is killed',
    ])
    counts[leaving]++
    user.work.interrupt()
    if (leaving === 'signs out') {
      await page.evaluate(() => void tarvio.auth.notifySignedOut())
      signedIn = null
    } else if (leaving === 'is replaced') {
      gone.delete(other)
      other.work.team.hearOfEnd()
      await tellSignedIn(page, next!)
      const wizard = await findWindow(round, '/?window=onboarding')
      gone.add(user)
      next = await signInInBrowser(wizard, user.email)
      await wizard.evaluate(() => void tarvio.onboarding.finish())
      signedIn = other
    } else {
      await app.terminate('SIGKILL')
      user.work.team.hearOfEnd()
      app = launch()
      next = null
    }
    wasKilled = leaving === 'app is killed'
    await ended
    await round.cleanUp()
    const misplaced = findMisplaced(
      device.home,
      users.map(({ word }) => word),
    )
    if (misplaced.length > 0)
      trial.found('files hold what belongs to another account, or to none', misplaced.join('\n'))
    for (const fault of user.work.takeFaults()) trial.found(`${user.word}: ${fault}`)
    answers += user.work.takeAnswers()
    trial.progress(() => `${JSON.stringify(counts)}, ${answers} answers`)
  }
  return `${JSON.stringify(counts)}, ${answers} answers`
}

/** `word` and `inputTokens` are what the user's texts and costs can be known by. */
function createUser(word: string, inputTokens: number, home: string, random: Random) {
  const apiKey = `sk-${word}`
  const ownModel = `${word}-model`
  const models = [MODEL, ownModel]
  const work = new Work({ random: new Random(random.below(2 ** 32)), home, word, apiKey, models, inputTokens })
  return { word, inputTokens, apiKey, ownModel, work, email: `${word}@example.com` }
}

/** The models answer each user by the key, and look at what they are told. */
async function startModels(trial: Trial, users: User[], gone: Set<User>) {
  const outside = await startOutside()
  trial.after(() => outside.stop())
  const findUser = ({ headers }: Call) => users.find(({ apiKey }) => headers.authorization === `Bearer ${apiKey}`)
  const answer: Answer = (call, response) => {
    const user = findUser(call)
    if (!user) return trial.found('a model is called with a key that nobody has', JSON.stringify(call.headers))
    if (gone.has(user))
      trial.found('a model is asked for an account that was left', JSON.stringify(call.body).slice(-1_000))
    const text = JSON.stringify(call.body)
    const found = users.filter((other) => other !== user).map(({ word }) => showAround(text, word))
    if (found.some(Boolean)) trial.found('a model is told of the other account', found.join('\n'))
    return user.work.model(call, response)
  }
  for (const route of [MODEL_ROUTE, 'POST endpoint/chat/completions']) outside.on(route, answer)
  outside.on('GET endpoint/models', async (call, response) => {
    await wait(trial.random.below(MAX_TEST_MS))
    return json({ data: [{ id: findUser(call)?.ownModel }] })(call, response)
  })
  return outside
}
