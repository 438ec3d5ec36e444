/**
 * The user does the same things for hours: chats, gives jobs to an agent that delivers and browses, and looks at every page.
 * What the app holds afterwards must not be more than after its first minutes.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { DEVTOOLS_PORT, findWindow } from '../app/app-window.ts'
import { Device } from '../app/device.ts'
import { type Answer, type ChatStep, chat, startOutside } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import { isAskedByAgent } from './agent-model.ts'
import { installHarmlessPrograms } from './harmless-programs.ts'
import { OpenResources, type Resources } from './open-resources.ts'
import { MODEL_ROUTE } from './scripted-model.ts'
import type { Trial } from './trial.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

/**
 * Counted in rounds. With the eight samples that are needed at least, a verdict takes 40 full
 * rounds.
 */
const MEASURE_EVERY = 5
/** For what a round has started to come to its end. */
const REST_MS = 3_000
/** Histories and lists grow with the work, so a little more is no leak. */
const GROWTH_ALLOWED = { share: 0.25, count: 10, listeners: 200, elements: 2_000 }
/**
 * Eight samples give quarters of two, so both medians that are compared rest on more than one
 * measurement.
 */
const MIN_SAMPLES = 8

/**
 * Repeats one fixed round on a signed-in device and measures after each fifth. Growth is judged
 * only once the rounds are over, from all samples together. The string that comes back is the
 * closing summary; leaks go through `trial.found`, so a trial with findings still returns
 * normally.
 */
export async function run(trial: Trial): Promise<string> {
  const device = new Device(trial)
  trial.device = device
  device.signIn()
  const outside = await startOutside()
  trial.after(() => outside.stop())
  outside.on('GET garden', (_call, response) => {
    response.setHeader('content-type', 'text/html').end('<title>Garden</title><a href="/garden">Tulips</a>')
  })
  // Has to stand before the launch, and needs `outside.base`, so the server is started first. The
  // agent then browses the garden page that the same server answers.
  outside.on(MODEL_ROUTE, workingModel(`${outside.base}/garden`))
  const temporaryFolder = join(device.home, 'tmp')
  mkdirSync(temporaryFolder)
  device.launch([], {
    TARVIO_OUTSIDE_BASE: outside.base,
    TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}`,
    PATH: installHarmlessPrograms(device.home),
    TMPDIR: temporaryFolder,
  })
  const page = await findWindow(trial, '/')
  await page.evaluate(() => tarvio.addProviderKey('user-openai', 'sk-test'))
  const agentId = await page.evaluate(async () => {
    const made = await tarvio.spawnAgent({ name: 'Ann', role: 'Gardener' })
    if ('error' in made) throw new Error(made.error)
    return made.agentId
  })
  // Made only after the window is there, the key is saved and the agent is hired, so that this
  // setup is not part of the rounds.
  const resources = await OpenResources.of({ home: device.home, temporaryFolder })
  trial.after(() => resources.stop())
  const samples: Resources[] = []
  while (trial.nextRound()) {
    await workAsAlways(page, agentId, trial.round)
    // Rounds 5, 10, 15 and so on are measured; the others go straight on to the next round,
    // without the rest.
    if (trial.round % MEASURE_EVERY !== 0) continue
    await wait(REST_MS)
    samples.push(await resources.measure(page))
    trial.progress(() => describe(samples.at(-1)!))
  }
  if (samples.length < MIN_SAMPLES) return `too few rounds to tell: ${trial.round}`
  for (const growth of findGrowth(samples)) trial.found(`growth: ${growth}`)
  return describe(samples.at(-1)!)
}

/**
 * Each round has to leave the page as it found it, or the next one starts with more open and the
 * growth would come from the trial itself. Every step therefore waits for what it has caused.
 */
async function workAsAlways(page: Page, agentId: string, round: number) {
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click()
  await press('New tab')
  await page.getByRole('tab').nth(1).waitFor()
  await page.getByRole('textbox').fill(`Question ${round}`)
  await page.keyboard.press('Enter')
  // The full stop matters: without it, the answer to question 1 would also be found in that to
  // question 12.
  await page.getByText(`Answer to question ${round}.`).waitFor()
  await page.getByRole('tab', { selected: true }).press('Delete')

  // The error is handed back as a value and thrown on this side, so a failed run ends the trial
  // with the app's own message.
  const failure = await page.evaluate(async (id) => {
    const run = await tarvio.executeAgent(id, 'Look after the garden')
    return run.success ? undefined : run.error
  }, agentId)
  if (failure) throw new Error(failure)

  await press('Agent Dashboard')
  const rail = page.getByRole('navigation', { name: 'Dashboard pages' })
  for (const button of await rail.getByRole('button').all()) {
    await button.click()
    // Also passes at once when a page never shows the text, since an absent element counts as
    // hidden.
    await page.getByText('Loading…').waitFor({ state: 'hidden' })
  }
  await press('Close dashboard')
  await rail.waitFor({ state: 'detached' })
}

/** The chat runs a command, the agent browses, delivers and closes its browser; then both answer. */
function workingModel(url: string): Answer {
  const chatSteps = [{ name: 'execute_command', args: { command: 'echo tulips' } }]
  const agentSteps = [
    { name: 'browse_web', args: { action: 'open', url } },
    { name: 'publish_delivery', args: { title: 'Report', summary: 'All tulips are in bloom.' } },
    { name: 'browse_web', args: { action: 'close' } },
  ]
  return strict((call, response) => {
    const { messages, stream } = call.body as { messages: { role: string; content: unknown }[]; stream?: boolean }
    const asked = messages.findLastIndex(({ role }) => role === 'user')
    // Tool results since the last user message tell how far the turn is, so the model keeps no
    // state. For an agent, none leads to opening the page, one to the delivery, two to closing the
    // browser; with three, `steps[3]` is missing and the answer is given.
    const done = messages.slice(asked).filter(({ role }) => role === 'tool').length
    const [, question] = /Question (\d+)/.exec(JSON.stringify(messages[asked])) ?? []
    // A request that quotes a question but does not stream gets its answer without any tool. Only
    // streamed chat turns run the command.
    const steps: ChatStep[] = !stream && question ? [] : isAskedByAgent(call.body) ? agentSteps : chatSteps
    return chat([steps[done] ?? `Answer to question ${question}.`])(call, response)
  })
}

/** Compares the second quarter, when all has been used once, with the last. */
function findGrowth(samples: Resources[]): string[] {
  // With 10 samples a quarter is 2: samples 2 and 3, counted from 0, are compared with 8 and 9.
  // The first quarter is left out because things used for the first time still add to it.
  const quarter = Math.floor(samples.length / 4)
  const [early, late] = [samples.slice(quarter, 2 * quarter), samples.slice(-quarter)]
  // Names come from all samples, so something that turns up only later is compared with 0 instead
  // of being overlooked.
  const names = [...new Set(samples.flatMap(Object.keys))]
  return names.flatMap((name) => {
    const [before, after] = [early, late].map((part) => median(part.map((sample) => sample[name] ?? 0))) as [
      number,
      number,
    ]
    // A count of 40 may become 40 × 1.25 + 10 = 60; 61 is reported. The fixed part keeps small
    // numbers from being reported for one or two more.
    const allowed = before * (1 + GROWTH_ALLOWED.share) + slackOf(name)
    return after > allowed ? `${name}: ${before.toFixed(0)}, later ${after.toFixed(0)}` : []
  })
}

function slackOf(name: string): number {
  if (name.startsWith('listeners')) return GROWTH_ALLOWED.listeners
  return name.startsWith('elements') ? GROWTH_ALLOWED.elements : GROWTH_ALLOWED.count
}

/**
 * Of an even number of values it takes the upper middle one: 3 and 5 give 5. The list must not be
 * empty, which `MIN_SAMPLES` ensures.
 */
const median = (values: number[]) => values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)]!

const describe = (sample: Resources) =>
  Object.entries(sample)
    .map(([name, value]) => `${name} ${Math.round(value)}`)
    .join(', ')
