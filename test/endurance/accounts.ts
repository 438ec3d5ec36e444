/**
 * Two people use the app on one computer in turn. Each signs out at any moment, also in the middle of an answer, or the other
 * simply signs in. A word stands in all that belongs to the one, and must never be found where the other works.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { DEVTOOLS_PORT, findWindow } from '../app/app-window.ts'
import { Device } from '../app/device.ts'
import { FakePrograms } from '../fakes/local-programs.ts'
import { type Answer, type Call, json, startOutside } from '../fakes/outside.ts'
import { findInFiles, findInPage, showAround } from './account-traces.ts'
import { Random } from './random.ts'
import { MODEL, MODEL_ROUTE } from './scripted-model.ts'
import { signIn } from './sign-in.ts'
import { CleanupList, type Trial } from './trial.ts'
import { Work } from './work.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const LONGEST_WORK_MS = 4_000
/** An endpoint is asked before it is saved, and the user may be gone when it answers. */
const LONGEST_TEST_MS = 1_000
const LATEST = 10

type User = { word: string; email: string; apiKey: string; work: Work }
type Leaving = 'signs out' | 'is replaced' | 'app is killed'

export async function run(trial: Trial): Promise<string> {
  const { random } = trial
  const outside = await startOutside()
  trial.after(() => outside.stop())
  const device = new Device(trial)
  const programs = new FakePrograms(device.home)
  for (const program of ['xdg-open', 'curl', 'npm', 'secret-tool']) programs.install(program, 'exit 1')
  const launch = () =>
    device.launch([], {
      TARVIO_OUTSIDE_BASE: outside.base,
      TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
      PATH: `${programs.folder}:${process.env.PATH}`,
    })

  const createUser = (word: string): User => {
    const apiKey = `sk-${word}`
    const options = { random: new Random(random.below(2 ** 32)), home: device.home, word, apiKey }
    return {
      word,
      email: `${word}@example.com`,
      apiKey,
      work: new Work({ ...options, models: [MODEL, modelOf(word)] }),
    }
  }
  const users = [createUser('zinnia'), createUser('quokka')]
  const findUser = ({ headers }: Call) => users.find(({ apiKey }) => headers.authorization === `Bearer ${apiKey}`)
  const otherThan = (user: User) => users.find((other) => other !== user)!
  const leaked = (what: string, details: string | null) => {
    if (details !== null) trial.found(`${what} of the other account`, details)
  }

  /** Each user's own model, which also looks at what it is told. */
  const answerAsModel: Answer = (call, response) => {
    const user = findUser(call)
    if (!user) return trial.found('a model call with a key that nobody has', JSON.stringify(call.headers))
    leaked('a model is told', showAround(JSON.stringify(call.body), otherThan(user).word))
    return user.work.model(call, response)
  }
  for (const route of [MODEL_ROUTE, 'POST endpoint/chat/completions']) outside.on(route, answerAsModel)
  outside.on('GET endpoint/models', async (call, response) => {
    await wait(random.below(LONGEST_TEST_MS))
    return json({ data: [{ id: modelOf(findUser(call)!.word) }] })(call, response)
  })

  const addEndpoint = (page: Page, { apiKey }: User, modelId: string) => {
    const endpoint = { name: modelId, baseUrl: `${outside.base}/endpoint`, apiKey, modelId, force: true }
    return page.evaluate((added) => tarvio.customApiAdd({ ...added, providerType: 'openai-compatible' }), endpoint)
  }

  function searchFiles() {
    const userData = join(device.home, '.config/Tarvio')
    const tarvioHome = join(device.home, '.tarvio')
    for (const root of [join(userData, 'profiles'), join(tarvioHome, 'users')]) {
      for (const profile of readdirSync(root)) {
        const found = users.map(({ word }) => findInFiles(join(root, profile), word))
        if (found.every((files) => files.length > 0)) leaked('the files of an account hold words', found.join('\n'))
        if (profile === '__signed_out__' && found.some((files) => files.length > 0)) {
          trial.found('what belongs to an account lies with nobody', found.join('\n'))
        }
      }
    }
    for (const { word } of users) {
      const shared = [
        ...findInFiles(userData, word, ['profiles', 'chromium']),
        ...findInFiles(tarvioHome, word, ['users']),
      ]
      if (shared.length > 0) trial.found('what belongs to an account lies with all', shared.join('\n'))
    }
  }

  const counts: Record<Leaving, number> = { 'signs out': 0, 'is replaced': 0, 'app is killed': 0 }
  let answers = 0
  let app = launch()
  let signedIn: User | null = null
  while (trial.nextRound()) {
    const round = new CleanupList()
    if (!signedIn) {
      const wizard = await findWindow(round, '/?window=onboarding')
      signedIn = random.pick(users)
      await signIn(wizard, signedIn.email)
      await wizard.evaluate(() => void tarvio.onboarding.finish())
    }
    const user: User = signedIn
    const page = await findWindow(round, '/')
    leaked('a page finds', await findInPage(page, otherThan(user).word))
    if (!(await page.evaluate(() => tarvio.customApiList())).length) await addEndpoint(page, user, modelOf(user.word))
    await user.work.check(page, LATEST)
    const ended = user.work.run(page)
    await wait(random.below(LONGEST_WORK_MS))
    leaked('a page finds', await findInPage(page, otherThan(user).word))
    addEndpoint(page, user, `${user.word}-${trial.round}`).catch(() => {}) // the user leaves before it is answered

    const leaving = random.pick<Leaving>(['signs out', 'signs out', 'is replaced', 'app is killed'])
    counts[leaving]++
    if (leaving === 'signs out') {
      await page.evaluate(() => void tarvio.auth.notifySignedOut())
      signedIn = null
    } else if (leaving === 'is replaced') {
      signedIn = otherThan(user)
      await signIn(page, signedIn.email)
      const wizard = await findWindow(round, '/?window=onboarding')
      await wizard.evaluate(() => void tarvio.onboarding.finish())
    } else {
      await app.terminate('SIGKILL')
      app = launch()
    }
    await ended
    await round.cleanUp()
    searchFiles()
    for (const fault of user.work.takeFaults()) trial.found(`${user.word}: ${fault}`)
    answers += user.work.takeAnswers()
    trial.progress(() => `${JSON.stringify(counts)}, ${answers} answers`)
  }
  return `${JSON.stringify(counts)}, ${answers} answers`
}

function modelOf(word: string) {
  return `${word}-model`
}
