/** Skills, the marketplace that offers them, and the agents that come from elsewhere. */
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as wait } from 'node:timers/promises'
import { listAgentMarketplace } from '../main/extensions/catalog/agent-catalog.ts'
import { discoverAgentsInRepo } from '../main/extensions/import/team/team-discovery.ts'
import { SkillManager } from '../main/extensions/skills/skill-manager.ts'
import { LocalPrograms } from '../main/programs/local-programs.ts'
import { setUp } from '../scripts/setup.ts'
import { DEVTOOLS_PORT, findWindow } from '../test/app/app-window.ts'
import { Device } from '../test/app/device.ts'
import { startOutside } from '../test/fakes/outside.ts'
import type { MarketplaceItem } from '../window-bridge/marketplace.ts'
import { type Figure, timeInTurns } from './figure.ts'
import { typeInto } from './typing.ts'
import { withCleanup } from './with-cleanup.ts'

const ROUNDS = 5
const SKILL_COUNTS = [30, 3_000]
const ITEM_COUNTS = [500, 5_000]
/**
 * Spread over 500 folders, which makes 100 files in each. The title of the figure spells the
 * number out.
 */
const FILES_IN_REPOSITORY = 50_000
const log = () => {}

/**
 * The measurements run one after another, so that none of them slows down its neighbour.
 */
export async function measure(): Promise<Figure[]> {
  setUp()
  const figures: Figure[] = []
  for (const count of SKILL_COUNTS) figures.push(...(await measureLibrary(count)))
  figures.push(await measureCatalogue())
  for (const count of ITEM_COUNTS) figures.push(await measureSearch(count))
  figures.push(await measureDiscovery())
  return figures
}

/**
 * Fills a home of its own with skills and removes it at the end, so the skills of the computer's
 * user are not touched and the two counts do not mix.
 */
async function measureLibrary(count: number): Promise<Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  const library = join(home, '.claude/skills')
  const files = Array.from({ length: count }, (_, skill) => join(library, `skill-${skill}`, 'SKILL.md'))
  for (const file of files) {
    mkdirSync(join(file, '..'), { recursive: true })
    // The path serves as the name, which makes the names unique. The text below the header has
    // 3,600 characters.
    writeFileSync(file, `---\nname: ${file}\ndescription: Helps\n---\n${'Do it well. '.repeat(300)}`)
  }
  const skills = new SkillManager({ homeFolder: home, log })
  skills.refresh()
  // Timed in one round, because a second would meet the copies that the first has made.
  const [copying] = await timeInTurns(1, () => skills.syncAll())
  // Two bare copies of the library go into folders beside it. With 30 skills that makes 60 copied
  // folders.
  const [bareCopying] = await timeInTurns(1, () => {
    for (const copy of ['one', 'other']) cpSync(library, join(home, copy), { recursive: true })
  })
  // Both tasks go over the same files in turns, so neither has the file cache of the system to
  // itself.
  const [refreshing, reading] = await timeInTurns(
    ROUNDS,
    () => skills.refresh(),
    () => files.map((file) => readFileSync(file, 'utf8')),
  )
  // The manager is shut down before its home disappears from under it.
  skills.shutdown()
  rmSync(home, { recursive: true })
  return [
    {
      figure: `bringing ${count} skills to the other coding CLIs`,
      measured: copying!,
      yardstick: 'copying their folders bare',
      yardstickMeasured: bareCopying!,
    },
    {
      figure: `reading a library of ${count} skills`,
      measured: refreshing!,
      yardstick: 'reading their files bare',
      yardstickMeasured: reading!,
    },
  ]
}

async function measureCatalogue(): Promise<Figure> {
  // Made before the clock starts, so the yardstick is parsing alone. What the very first listing
  // costs beyond later ones also stays out of the rounds.
  const text = JSON.stringify(listAgentMarketplace())
  const [listing, parsing] = await timeInTurns(
    ROUNDS,
    () => JSON.stringify(listAgentMarketplace()),
    () => JSON.parse(text),
  )
  return {
    figure: 'the answer with all ready-made agents',
    measured: listing!,
    yardstick: 'parsing the same JSON',
    yardstickMeasured: parsing!,
  }
}

/**
 * Each count gets a device and an app of its own. The items come from a cache file with the
 * present time as its timestamp, which has to be in place before the launch.
 */
async function measureSearch(count: number): Promise<Figure> {
  return withCleanup(async (context) => {
    const device = new Device(context)
    device.signIn()
    const cache = join(device.home, '.tarvio/cache')
    mkdirSync(cache, { recursive: true })
    const plugins = Array.from({ length: count }, (_, number) => newItem(number))
    writeFileSync(join(cache, 'skills-registry.json'), JSON.stringify({ timestamp: Date.now(), plugins }))
    device.launch([], { TARVIO_DEVTOOLS_PORT: `${DEVTOOLS_PORT}` })
    const page = await findWindow(context, '/')
    // Taken in the chat before the marketplace is opened, so that its cards cannot weigh on the
    // yardstick.
    const bare = await typeInto(page, '[aria-label="Message"]')
    await page.getByRole('button', { name: 'Marketplace' }).click()
    // Typing starts when exactly this many cards are in the document. With fewer or more the wait
    // runs into its timeout.
    await page.waitForFunction(`document.querySelectorAll('.kit-card').length === ${count}`)
    return {
      figure: `a key in the marketplace's search with ${count} items`,
      measured: await typeInto(page, '[placeholder="Search skills..."]'),
      yardstick: 'a key in the empty field of a chat',
      yardstickMeasured: bare,
    }
  })
}

/**
 * Numbers divisible by 3 draw maps and the others help with letters, so 0, 3 and 6 differ in
 * description from 1, 2, 4 and 5.
 */
function newItem(number: number): MarketplaceItem {
  const name = `skill-${number}`
  return {
    id: `owner/${name}`,
    name,
    description: number % 3 ? 'Helps with letters and tables' : 'Draws maps',
    version: '1.0.0',
    author: 'owner',
    marketplace: 'GitHub',
    repo: `owner/${name}`,
    sourcePath: '',
    installName: name,
    category: 'Community',
    tags: ['Docs'],
    isSkillMd: true,
    source: 'github',
    installType: 'skill-file',
    repoUrl: `https://github.com/owner/${name}`,
  }
}

/**
 * Serves a large repository as an archive from a local server and watches the event loop of this
 * process while the discovery downloads and searches it.
 */
async function measureDiscovery(): Promise<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  const outside = await startOutside()
  // Set before the programs get the environment and the discovery runs. As it holds for the whole
  // process, the finally block takes it away again.
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  try {
    for (let file = 0; file < FILES_IN_REPOSITORY; file++) {
      const place = join(folder, 'top', `part-${file % 500}`)
      // The first 500 files meet 500 different folders, so each is made just in time: file 499
      // makes part-499, and file 500 finds part-0 already there.
      if (file < 500) mkdirSync(place, { recursive: true })
      writeFileSync(join(place, `${file}.md`), '# A page')
    }
    // The one agent to be found among the pages. The folder top exists by now, so no recursive
    // creation is needed.
    mkdirSync(join(folder, 'top/agents'))
    writeFileSync(join(folder, 'top/agents/writer.md'), '---\nname: writer\ndescription: Writes\n---\nWrite')
    // The archive comes back through standard output. Without the raised limit, execFileSync would
    // throw as soon as the output exceeded its small default.
    const archive = execFileSync('tar', ['-cz', '-C', folder, 'top'], { maxBuffer: 1e9 })
    outside.on('GET api.github.com/repos/owner/large/tarball', (_call, response) => void response.end(archive))
    const programs = new LocalPrograms({ homeFolder: folder, environment: process.env, log })
    const discover = () => discoverAgentsInRepo({ url: 'https://github.com/owner/large', token: null }, programs)
    // The handler that sends the archive runs in this process too, so its share of the work is
    // part of the pause.
    const pause = await longestPause(discover)
    const atRest = await longestPause(() => wait(1_000))
    return {
      figure: 'longest pause of the app while it looks for agents among 50,000 files',
      measured: pause,
      yardstick: 'at rest',
      yardstickMeasured: atRest,
    }
  } finally {
    // Runs after a failure as well, so later measurements find neither the changed address nor the
    // folder.
    delete process.env.TARVIO_OUTSIDE_BASE
    outside.stop()
    rmSync(folder, { recursive: true })
  }
}

/**
 * The histogram counts in nanoseconds, so a maximum of 12,400,000 becomes "12 ms". The maximum is
 * taken rather than a mean, because one long pause among many short ones is what a user notices.
 */
async function longestPause(run: () => Promise<unknown>): Promise<string> {
  const delays = monitorEventLoopDelay({ resolution: 5 })
  delays.enable()
  await run()
  delays.disable()
  return `${(delays.max / 1e6).toFixed(0)} ms`
}
