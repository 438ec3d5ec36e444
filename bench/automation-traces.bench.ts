/** The runs in which models drove browsers and the desktop: the page that lists them asks every few seconds. */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { CuaTraceStore } from '../main/computer-use/traces/trace-store.ts'
import { type Figure, timeInTurns } from './figure.ts'

const SIZES = [100, 10_000]
const LISTED = 40
const ROUNDS = 20
const WINDOWS = Array.from({ length: 8 }, (_, at) => ({ ownerName: 'Google Chrome', title: `A window ${at}` }))
/**
 * The two spreads only group the fields; each entry is one flat object with all eight windows in
 * it.
 */
const ENTRIES = Array.from({ length: 30 }, (_, at) => ({
  ...{ stepNumber: at + 1, windowOwner: 'Google Chrome', windowTitle: `Page ${at}`, visibleWindows: WINDOWS },
  ...{ actions: [{ type: 'click', x: at, y: at }], verified: true, changedSignals: ['a11y_tree'] },
}))

export async function measure(): Promise<Figure[]> {
  const root = mkdtempSync(join(tmpdir(), 'tarvio-bench-traces-'))
  try {
    const figures: Figure[] = []
    for (const size of SIZES) {
      const folder = join(root, `${size}`)
      mkdirSync(folder)
      for (let at = 0; at < size; at++) {
        // The number has 13 digits for every size, so the ids sort as text in the same order as by
        // createdAt, and the newest run has the last name.
        const id = `cua-${1_800_000_000_000 + at}-abcdef`
        // The entries are stored twice, so each file holds 60 of them with 480 window records,
        // which makes reading a whole file costly compared with reading its name.
        const run = { id, createdAt: at, success: true, steps: ENTRIES, interactionTrace: ENTRIES, metrics: {} }
        writeFileSync(join(folder, `${id}.json`), JSON.stringify(run))
      }
      const open = () => new CuaTraceStore({ locateFolder: () => folder, now: Date.now, log() {} })
      // This store lives through all rounds, while the first timed function opens a new one each
      // time. The difference between the two figures is what a store gains from having listed
      // before.
      const store = open()
      const readFolder = () => readdirSync(folder)
      const [first, again, yardstickMeasured] = await timeInTurns(
        ROUNDS,
        () => open().list(LISTED),
        () => store.list(LISTED),
        readFolder,
      )
      const yardstick = 'reading the names in their folder'
      figures.push(
        {
          figure: `listing the newest of ${size} runs`,
          measured: first!,
          yardstick,
          yardstickMeasured: yardstickMeasured!,
        },
        { figure: `… and again`, measured: again!, yardstick, yardstickMeasured: yardstickMeasured! },
      )
    }
    return figures
  } finally {
    // Removes the folders of both sizes, also when a measurement fails.
    rmSync(root, { recursive: true })
  }
}
