/** How quickly an agent sees a page, and uses what is on it. */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AgentBrowsers } from '../desktop/chromium/agent-browsers/index.ts'
import { findInstalledBrowser } from '../desktop/chromium/installed-browser.ts'
import { EmbeddedBrowserSession } from '../main/browser/embedded/embedded-browser-session.ts'
import { type Figure, timeInTurns } from './figure.ts'

const ROUNDS = 5
/** Until it has been quiet for a while, and is painted. */
const SETTLE = `new Promise((done) =>
  setTimeout(() => requestAnimationFrame(() => requestAnimationFrame(done)), 250))`

/**
 * Both figures come from one session in one browser, with pages served from this process. Each is
 * timed in turns with something the browser has to do anyway, so that the yardstick suffers from
 * the same load.
 */
export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'agent-browsers-'))
  const server = createServer((request, response) => {
    // The path tells how many links the page has: /300 gives 300. A path that is no number, such
    // as that of an icon, gives one. Clicking a link leads nowhere, so the page stays as it is
    // from round to round.
    const links = Array.from(
      { length: Number(request.url!.slice(1)) || 1 },
      (_, link) => `<a href="#" onclick="return false">Link ${link}</a> `,
    )
    response.setHeader('content-type', 'text/html')
    response.end(`<title>Links</title>${links.join('')}`)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const browsers = new AgentBrowsers({ locateFolder: () => folder, findBrowser: findInstalledBrowser })
  const session = new EmbeddedBrowserSession({
    agentId: 'ada',
    agentName: 'Ada',
    orgId: null,
    browsers,
    clipboard: { read: async () => '', write: async () => {} },
    mayShowFile: () => true,
    onFrame() {},
    onTabsChanged() {},
    log() {},
  })
  try {
    await session.createTab('about:blank')
    const figures: Figure[] = []
    for (const links of [300, 3_000]) {
      await session.navigate(`${site}/${links}`)
      // Looked up after the navigation, so that the yardstick reads the tree of the same tab whose
      // state is taken.
      const tab = session.activeTab!
      const [measured, yardstickMeasured] = await timeInTurns(
        ROUNDS,
        () => session.getState(),
        () => tab.pageFrames.readTree(),
      )
      figures.push({
        figure: `An agent sees a page of ${links} links`,
        measured: measured!,
        yardstick: 'Chromium lists its elements',
        yardstickMeasured: yardstickMeasured!,
      })
    }
    await session.navigate(`${site}/1`)
    // The page is seen once before the clock starts, and then idOf is asked for its first element
    // in each round.
    await session.getState()
    const [measured, yardstickMeasured] = await timeInTurns(
      ROUNDS,
      () => session.click(session.idOf(0)!),
      () => session.activeTab!.evaluate(SETTLE),
    )
    figures.push({
      figure: 'An agent clicks a link',
      measured: measured!,
      yardstick: 'A page that does not change counts as settled',
      yardstickMeasured: yardstickMeasured!,
    })
    return figures
  } finally {
    // From the inside out: the session uses the browsers, and these use the folder and the
    // server's pages.
    session.destroy()
    await browsers.close()
    server.close()
    server.closeAllConnections()
    rmSync(folder, { recursive: true, force: true })
  }
}
