/** The organisation chart as its user sees it, with few and with a thousand agents. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { createTestConfig } from '../main/agents/runtime/run/runtime-fixture.ts'
import { createOrgPositions } from '../renderer/org/org-positions.ts'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow, hearPage, pushToPage } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'
import { type Figure, medianOf, timeInTurns } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const FEW = { agents: 10, divisions: 2 }
const MANY = { agents: 1_000, divisions: 20 }
const ROUNDS = 5
const PUSHES = 50
const BADGES = 111
/** In the log. It completes the records of all agents and makes the channels. */
export const FIRST_START_IS_DONE = '[channel-seeder] backfill complete'
/** Faster changes are joined, so that pages don't do nothing else. */
const BETWEEN_ROUNDS_MS = 2_000

export async function measure(): Promise<Figure[]> {
  setUp()
  // One after the other, as both apps are launched with the same port.
  const few = await measureBoard(FEW)
  const many = await measureBoard(MANY)
  // The names of the times are the keys, so both boards must yield the same ones.
  const figures = Object.entries(many.times).map(([figure, measured]) => ({
    figure: `${figure}, with ${MANY.agents} agents`,
    measured,
    yardstick: `with ${FEW.agents}`,
    yardstickMeasured: few.times[figure]!,
  }))
  return [
    ...figures,
    {
      figure: `lists of agents after ${PUSHES} pushes at once`,
      measured: String(many.lists),
      yardstick: 'after one push',
      yardstickMeasured: String(many.listsForOne),
    },
    await measureBadges(),
  ]
}

async function measureBoard(size: typeof FEW) {
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    // The files have to lie there before the launch, for the app to start with them.
    storeCompany(device.home, size)
    device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    const page = await findWindow(context, '/')
    // Otherwise the work of the first start would run into the times.
    await device.waitForLog(FIRST_START_IS_DONE)
    await page.getByRole('button', { name: 'Agent Dashboard' }).click()
    await page.getByRole('button', { name: 'Org Chart' }).click()
    // Counted from 0, so with 1,000 agents it waits for card 999, the last one.
    await page
      .locator('[data-worker-card]')
      .nth(size.agents - 1)
      .waitFor()
    await page.getByTitle('Fit to screen').click()
    const times: Record<string, string> = {
      'a new name until the board shows it': await timeInPage(page, (round) => renameAgent(`Ann ${round}`)),
      'a card that lights up under a dragged agent': await timeDrag(page),
      ...(await timeFrames(page)),
    }
    await page.getByRole('button', { name: '+ Assign executive' }).click()
    const search = page.getByPlaceholder('Search agents…')
    await search.waitFor()
    times['a letter in the search for an agent'] = await timeInPage(page, typeLetter)
    // The picker must be gone before the next step, which waits for a row of the picker and would
    // otherwise end at once.
    await page.keyboard.press('Escape')
    await search.waitFor({ state: 'detached' })
    // One round only: the picker stays open, so a second would find its rows already there.
    times['opening the picker of agents'] = await timeInPage(page, openPicker, 1)
    return { times, listsForOne: await countLists(page, 1), lists: await countLists(page, PUSHES) }
  })
}

/** An organisation as an account has it that has grown for long: the agents are spread evenly over its departments. */
export function storeCompany(home: string, size: { agents: number; divisions: number }) {
  const account = join(home, '.tarvio/users/user_1')
  const write = (path: string, content: unknown) => {
    mkdirSync(join(account, path, '..'), { recursive: true })
    writeFileSync(join(account, path), JSON.stringify(content))
  }
  const orgId = 'default-org'
  const numbers = (count: number) => Array.from({ length: count }, (_, number) => number)
  const departments = numbers(size.divisions * 3).map((number) => ({
    id: `department-${number}`,
    name: `Department ${number}`,
    divisionId: `division-${Math.floor(number / 3)}`,
    orgId,
    position: number % 3,
    managerId: null,
    agentIds: [] as string[],
  }))
  for (const number of numbers(size.agents)) {
    const department = departments[number % departments.length]!
    const [id, place] = [`agent-${number}`, { departmentId: department.id, divisionId: department.divisionId }]
    department.agentIds.push(id)
    write(
      `agents/${id}/config.json`,
      createTestConfig({ id, name: `Agent ${number}`, sectionId: department.id, ...place }),
    )
  }
  write('org/orgs.json', [{ id: orgId, name: 'Large company', createdAt: 1, isDefault: true, ownerAgentId: null }])
  write(
    'org/divisions.json',
    numbers(size.divisions).map((number) => ({
      id: `division-${number}`,
      name: `Division ${number}`,
      orgId,
      position: number,
      managerId: null,
    })),
  )
  write('org/departments.json', departments)
  for (const marker of ['.orgchart-migrated-v1', '.orgboard-template-v1']) write(marker, {})
}

/** Each script runs in the page, and ends when `until` sees on the page what it was for. */
async function timeInPage(page: Page, script: (round: number) => string, rounds = ROUNDS): Promise<string> {
  const times: number[] = []
  for (let round = 0; round < rounds; round++) {
    // The script is pasted in as text and timed by the page's own clock, which leaves out the trip
    // from the bench. The condition is tried at once and then in new tasks, so the page can work
    // in between, and the clock stops at the next animation frame. A condition that does not come
    // true leaves the promise open.
    const time = await page.evaluate<number>(`new Promise((resolve) => {
      const startedAt = performance.now()
      const until = (isThere) => {
        if (isThere()) requestAnimationFrame(() => resolve(performance.now() - startedAt))
        else setTimeout(until, 0, isThere)
      }
      ${script(round)}
    })`)
    times.push(time)
    await page.waitForTimeout(BETWEEN_ROUNDS_MS)
  }
  return medianOf(times)
}

/**
 * Each round needs a new name, as one already on the card would end it at once. The name is pasted
 * between single quotes and so may not hold one.
 */
const renameAgent = (name: string) => `
  tarvio.updateAgent('agent-0', { name: '${name}' })
  until(() => document.querySelector('[data-agent-id="agent-0"]').textContent.includes('${name}'))`

/**
 * The prototype's setter passes by any setter that a UI library has put on the element itself,
 * which could make it ignore the event. Rounds 0 to 4 type from 'a' to 'agent'. The condition is
 * true at once, so the time covers the handling of the event and the wait for a frame.
 */
const typeLetter = (round: number) => `
  const field = document.querySelector('input[placeholder="Search agents…"]')
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(field, 'agent'.slice(0, ${1 + (round % 5)}))
  field.dispatchEvent(new Event('input', { bubbles: true }))
  until(() => true)`

const openPicker = () => `
  document.querySelector('.board-empty-seat').click()
  until(() => document.querySelector('.board-picker-row'))`

/** From card to card, with the button held down. */
async function timeDrag(page: Page): Promise<string> {
  const card = (await page.locator('[data-agent-id="agent-0"]').boundingBox())!
  await page.mouse.move(card.x + 2, card.y + 2)
  await page.mouse.down()
  // The seats alternate: 0, 1, 0, 1, 0. With the same seat twice, the second round would find it
  // lit already. The moves are events made in the page, so no trip of the real mouse is in the
  // time.
  const time = await timeInPage(
    page,
    (round) => `
      const seats = document.querySelectorAll('.board-seat')
      const seat = seats[${round} % 2]
      const { left, top } = seat.getBoundingClientRect()
      document.dispatchEvent(new PointerEvent('pointermove', { clientX: left + 2, clientY: top + 2 }))
      until(() => seat.dataset.over === 'true')`,
  )
  // Escape goes first, while the button is still held; letting go first would be a drop.
  await page.keyboard.press('Escape')
  await page.mouse.up()
  return time
}

async function timeFrames(page: Page): Promise<Record<string, string>> {
  const viewport = (await page.locator('.board-viewport').boundingBox())!
  const [x, y] = [viewport.x + viewport.width / 2, viewport.y + 6]
  const during = async (step: (count: number) => Promise<unknown>) => {
    // Collects the gap between each frame and the one before in a global, as the second script has
    // to reach it. Setting that to null ends the chain of frames. The braces keep the other names
    // local, so the script can run again for the next measurement.
    await page.evaluate(`{
      globalThis.frames = []
      let before = performance.now()
      const frame = (now) => {
        frames?.push(now - before)
        before = now
        if (frames) requestAnimationFrame(frame)
      }
      requestAnimationFrame(frame)
    }`)
    for (let count = 0; count < 60; count++) await step(count)
    const frames = await page.evaluate<number[]>('{ const seen = frames; globalThis.frames = null; seen }')
    // The gaps are sorted as numbers, not as text. With 110 frames the index is 104, so 104 gaps
    // are no longer than the one shown.
    return `${frames.toSorted((one, other) => one - other)[Math.floor(frames.length * 0.95)]!.toFixed(0)} ms`
  }
  await page.mouse.move(x, y)
  // Ten steps one way and ten back, so after 60 the wheel has undone all its turns.
  const zooming = await during((count) => page.mouse.wheel(0, count % 20 < 10 ? -40 : 40))
  await page.mouse.down()
  const panning = await during((count) => page.mouse.move(x + count * 2, y + count))
  await page.mouse.up()
  return { '95 of 100 frames while it is zoomed': zooming, '95 of 100 frames while it is moved': panning }
}

async function countLists(page: Page, pushes: number): Promise<number> {
  // Listening starts before the pushes, and two seconds are left for the requests that follow
  // them. If each push caused a list of its own, 50 pushes would show as 50.
  const heard = await hearPage(page)
  await Promise.all(Array.from({ length: pushes }, () => pushToPage(page, 'tarvio:agent-status-update', [])))
  await page.waitForTimeout(2_000)
  return (await heard()).filter(({ channel }) => channel === 'dori:list-agents').length
}

/** All badges of a board, after a change of its seats. */
async function measureBadges(): Promise<Figure> {
  const division = (number: number) => ({
    id: `${number}`,
    name: `${number}`,
    orgId: 'a',
    managerId: `agent-${number}`,
  })
  const chart = {
    orgs: [],
    divisions: Array.from({ length: BADGES }, (_, number) => division(number)),
    departments: [],
  }
  // Takes the listener that createOrgPositions registers, so a change can be played by calling it,
  // without a real store. Until then it does nothing.
  let changed = (_state: object, _before: object) => {}
  const subscribe = (listener: typeof changed) => {
    changed = listener
  }
  const departments = { getState: () => chart, subscribe }
  const feed = { getState: () => ({ agents: [] }) }
  const positions = createOrgPositions({ departments, feed } as unknown as Parameters<typeof createOrgPositions>[0])
  // The empty list of orgs is a new array, so a comparison by identity sees a change. agent-1
  // manages division 1, so the yardstick asks for an agent with a seat.
  const [all, one] = await timeInTurns(
    ROUNDS,
    () => changed({ ...chart, orgs: [] }, chart),
    () => positions.getState().deriveAgentSelfAwareness('agent-1'),
  )
  return {
    figure: `the role badges of ${BADGES} seats after a change`,
    measured: all!,
    yardstick: 'the position of one agent',
    yardstickMeasured: one!,
  }
}
