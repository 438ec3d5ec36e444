/** The memory page as its user sees it, with few and with very many memories. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { openMemoryDatabase } from '../main/memory/index.ts'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { findProcess } from '../test/endurance/left-behind.ts'
import { PauseWatch } from '../test/endurance/pause-watch.ts'
import type { TarvioBridge } from '../window-bridge/tarvio-bridge.ts'
import type { Figure } from './figure.ts'
import { withCleanup } from './with-cleanup.ts'

/** Of the page. */
declare const tarvio: TarvioBridge
/**
 * Created by the script in watch and emptied by observe, so watch has to run first.
 */
declare const seen: { pauses: number[]; frames: number[] }

const COUNTS = [1_000, 100_000]
const REST_MS = 3_000
/** So many memories belong together. */
const GROUP = 50
/**
 * Part of the keys. The search in filterMap types one of them, so piano must stay in the list for
 * it to find anything.
 */
const SUBJECTS = ['taxes', 'piano', 'garden', 'Lisbon', 'invoice', 'dentist', 'budget', 'holiday']

export async function measure(): Promise<Figure[]> {
  setUp()
  const figures: Figure[] = []
  for (const count of COUNTS) figures.push(...(await measurePage(count)))
  return figures
}

/**
 * The order matters: the database is filled before the app opens it, and the values at rest are
 * taken before the memory page is shown for the first time.
 */
async function measurePage(count: number): Promise<Figure[]> {
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    const file = fill(join(device.home, '.tarvio/users/user_1/orgs/default-org/memory'), count)
    device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    const page = await findWindow(context, '/')
    const { workerBaseUrl } = await page.evaluate(() => tarvio.auth.getConfig())
    const app = new PauseWatch(`${workerBaseUrl}/public/config`, findProcess(device.home, 'main/index.')!)
    context.after(() => app.stop())
    await watch(page)
    await wait(REST_MS) // the app's own work after its start
    // Runs something and answers the longest pause of the page, that of the app and the slow
    // frames within that time. The first takeLongest is called for its effect: it discards what
    // came before.
    const observe = async (run: () => Promise<unknown>) => {
      await app.takeLongest()
      // Puts new lists into the same object. The script of watch looks them up anew whenever it
      // notes something, so it goes on into the new ones.
      await page.evaluate(() => Object.assign(seen, { pauses: [], frames: [] }))
      await run()
      const { pauses, frames } = await page.evaluate(() => seen)
      // Sorted upwards, the frame at 95 percent: of 200 frames the one at index 190, which leaves
      // a few outliers above it. Without frames it is 0.
      const slowest = frames.toSorted((one, other) => one - other)[Math.floor(frames.length * 0.95)] ?? 0
      return { page: Math.max(...pauses), app: await app.takeLongest(), frame: slowest }
    }

    const rest = await observe(() => wait(REST_MS))
    // Read while the app is at rest and outside observe, so this work does not show up in the
    // pauses.
    const raw = readRows(file)
    // Set from within the run below, because observe does not hand on what its run returns.
    let shownAfter = 0
    // Goes on watching for three seconds after the first picture, so that work the page does after
    // it counts as well.
    const opening = await observe(async () => {
      shownAfter = await openPage(page)
      await wait(REST_MS)
    })
    const among = `with ${count} memories`
    const atRest = { yardstick: 'at rest' }
    const moving = await observe(() => moveMap(page))
    // The yardsticks are computed in the same page between two observed runs, so they fall into
    // neither.
    const dots = await page.evaluate<number>(paintDots(count))
    const filtering = await observe(() => filterMap(page))
    const pass = await page.evaluate<number>(passOverNodes(count))
    return [
      {
        figure: `the first picture of the memory page ${among}`,
        measured: inMs(shownAfter),
        yardstick: 'reading the same rows and copying them once',
        yardstickMeasured: inMs(raw),
      },
      {
        figure: `longest pause of the page meanwhile ${among}`,
        measured: inMs(opening.page),
        ...atRest,
        yardstickMeasured: inMs(rest.page),
      },
      {
        figure: `longest pause of the app meanwhile ${among}`,
        measured: inMs(opening.app),
        ...atRest,
        yardstickMeasured: inMs(rest.app),
      },
      {
        figure: `95 of 100 frames while the map moves ${among}`,
        measured: inMs(moving.frame),
        yardstick: 'painting as many bare dots',
        yardstickMeasured: inMs(dots),
      },
      {
        figure: `longest pause while one types a search and drags a filter ${among}`,
        measured: inMs(filtering.page),
        yardstick: 'one pass over the nodes',
        yardstickMeasured: inMs(pass),
      },
    ]
  })
}

/**
 * One decimal below 10 and none from there on: 3.27 becomes "3.3 ms" and 42.7 becomes "43 ms".
 */
const inMs = (figure: number) => `${figure.toFixed(figure < 10 ? 1 : 0)} ms`

/** Answers the file, in which all of them are the user's. */
function fill(folder: string, count: number): string {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, '.edges-backfilled'), '')
  const path = join(folder, 'user.db')
  const db = openMemoryDatabase(path)
  // The numbered parameters are used twice: the key is also the id, and the time of creation is
  // also that of the last update.
  const insert = db.prepare(
    `INSERT INTO memories (id, key, value, scope, scope_id, created_by, created_at, updated_at)
     VALUES (?1, ?1, ?2, 'user', 'user', 'bench', ?3, ?3)`,
  )
  // The target's key stands for both its title and its id, so the links point at rows of this same
  // table.
  const link = db.prepare(
    'INSERT OR IGNORE INTO edges (source_id, target_title, target_id, created_at) VALUES (?1, ?2, ?2, 1)',
  )
  // The subject changes with each group of 50 and starts over after eight: 120 lies in group 2 and
  // becomes garden-120, while 400 lies in group 8 and becomes taxes-400.
  const keyOf = (number: number) => `${SUBJECTS[Math.floor(number / GROUP) % SUBJECTS.length]}-${number}`
  // One transaction for the whole filling. Otherwise every insert would be committed on its own,
  // which takes far longer with 100,000 rows.
  db.exec('BEGIN')
  for (let number = 0; number < count; number++) {
    // One minute apart, with number 0 as the newest, so 100,000 memories reach back about 69 days.
    insert.run(keyOf(number), `What the user said about it, the time number ${number}.`, Date.now() - number * 60_000)
    const first = number - (number % GROUP)
    // Links stay within the group: 57 points to 56, 55 and 50, but 51 just to 50, as the other
    // steps would leave its group.
    for (const step of [1, 2, 7]) if (number - step >= first) link.run(keyOf(number), keyOf(number - step))
    // The first of a group points to the first of the group with half its number, so 150, in group
    // 3, points to 50, in group 1. This joins the groups into one tree with number 0 as its root.
    if (number % GROUP === 0 && number > 0) link.run(keyOf(number), keyOf(Math.floor(number / GROUP / 2) * GROUP))
  }
  db.exec('COMMIT')
  db.close()
  return path
}

/** The page notes how long it stands still, and how long its frames take. */
async function watch(page: Page) {
  // A message returns about 5 ms after the one before, and whatever keeps the page busy lengthens
  // that gap, so even at rest a pause is not 0. Frames are noted separately, from the times the
  // browser hands to their callbacks. Both loops run for as long as the page lives.
  await page.evaluate(`{
    globalThis.seen = { pauses: [], frames: [] }
    let before = performance.now()
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      const now = performance.now()
      seen.pauses.push(now - before)
      before = now
      setTimeout(() => port2.postMessage(0), 5)
    }
    port2.postMessage(0)
    let shown = performance.now()
    const frame = (now) => {
      seen.frames.push(now - shown)
      shown = now
      requestAnimationFrame(frame)
    }
    requestAnimationFrame(frame)
  }`)
}

/**
 * The time includes opening and closing the database. The clone is made for its cost, and its
 * result is dropped.
 */
function readRows(file: string): number {
  const startedAt = performance.now()
  const db = openMemoryDatabase(file)
  const rows = [
    db.prepare('SELECT key, updated_at FROM memories').all(),
    db.prepare('SELECT source_id, target_id, weight FROM edges').all(),
  ]
  db.close()
  structuredClone(rows)
  return performance.now() - startedAt
}

/** Until the map has dots where the ground was. */
async function openPage(page: Page): Promise<number> {
  // The button has to be there before the script below, which clicks without checking that it
  // found one.
  await page.getByRole('button', { name: 'Agent Dashboard' }).click()
  await page.getByRole('button', { name: 'Memory', exact: true }).waitFor()
  // Clock and click are both in the page, so the way from this process does not count. The look
  // repeats with each frame until the canvas is there and the message over it is gone.
  return page.evaluate<number>(`new Promise((resolve) => {
    const startedAt = performance.now()
    document.querySelector('[aria-label="Memory"]').click()
    const look = () => {
      const isShown = document.querySelector('.memory-canvas') && !document.querySelector('.memory-map-message')
      if (isShown) resolve(performance.now() - startedAt)
      else requestAnimationFrame(look)
    }
    look()
  })`)
}

/**
 * Turns the wheel 20 times one way and 20 times back, so the movements cancel out, and then drags
 * the map by 118 pixels across and 59 down. The waits of 16 ms give the page about one frame per
 * step.
 */
async function moveMap(page: Page) {
  const box = (await page.locator('.memory-canvas').boundingBox())!
  // Centred across, but just 20 pixels below the upper edge.
  const middle = { x: box.x + box.width / 2, y: box.y + 20 }
  await page.mouse.move(middle.x, middle.y)
  for (let step = 0; step < 40; step++) {
    await page.mouse.wheel(0, step < 20 ? -40 : 40)
    await wait(16)
  }
  await page.mouse.down()
  for (let step = 0; step < 60; step++) {
    await page.mouse.move(middle.x + step * 2, middle.y + step)
    await wait(16)
  }
  await page.mouse.up()
}

/**
 * Leaves 250 ms after a key, so the page can react to it before the next. Of 1,000 memories the
 * groups 1, 9 and 17 are about the piano, so the finished word matches 150.
 */
async function filterMap(page: Page) {
  await page.getByPlaceholder('Search memory titles…').pressSequentially('piano', { delay: 250 })
  await page.getByRole('button', { name: /^Filters/ }).click()
  for (const name of ['Memory graph quality floor', 'Memory graph degree threshold']) {
    // The focused slider is moved with the arrow key, which needs no knowledge of where its handle
    // lies.
    await page.getByRole('slider', { name }).focus()
    for (let step = 0; step < 3; step++) {
      await page.keyboard.press('ArrowRight')
      await wait(250)
    }
  }
}

/**
 * The factors scatter the dots over the canvas: dot 1 lands at 269, 209. Reading a pixel back
 * makes the browser finish the drawing before the clock is read. The last expression of the block
 * is what evaluate returns.
 */
const paintDots = (count: number) => `{
  const canvas = Object.assign(document.createElement('canvas'), { width: 850, height: 520 })
  const context = canvas.getContext('2d')
  const startedAt = performance.now()
  for (let dot = 0; dot < ${count}; dot++) context.fillRect((dot * 7919) % 850, (dot * 104729) % 520, 1, 1)
  context.getImageData(0, 0, 1, 1)
  performance.now() - startedAt
}`

/**
 * The titles are made before the clock starts. None contains the word, so the pass searches each
 * title to its end and keeps nothing.
 */
const passOverNodes = (count: number) => `{
  const titles = Array.from({ length: ${count} }, (_, node) => 'piano-' + node)
  const startedAt = performance.now()
  titles.filter((title) => title.toLowerCase().includes('garden'))
  performance.now() - startedAt
}`
