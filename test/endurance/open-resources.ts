/** What a running app holds, once its garbage is collected: in the main process, in its page, and on the computer. */
import { readdirSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { findOwnProcesses, findProcess } from './left-behind.ts'
import { listFiles } from './list-files.ts'

/**
 * Counts under readable names, except the two entries that begin with "MB", which are fractions of
 * a megabyte.
 */
export type Resources = Record<string, number>

const MEGABYTE = 2 ** 20
/**
 * Chrome's names for its metrics, and the keys they get in the result. A metric that is not named
 * here is dropped by measurePage.
 */
const OF_PAGE: Record<string, string> = {
  Nodes: 'elements of the page',
  JSEventListeners: 'listeners of the page',
  Documents: 'documents of the page',
}

type Options = { home: string; temporaryFolder: string }

/** Works with the main process through Node's own inspector, which a signal opens. */
export class OpenResources {
  readonly #inspector: WebSocket
  readonly #pid: number
  readonly #options: Options
  /**
   * Calls still waiting for their answer, by the id they were sent with. The listener in the
   * constructor removes each one as its answer comes.
   */
  readonly #answers = new Map<number, (answer: { result: { value: unknown } }) => void>()
  #calls = 0

  private constructor(inspector: WebSocket, pid: number, options: Options) {
    this.#inspector = inspector
    this.#pid = pid
    this.#options = options
    // Answers are matched by id alone, so several calls may be under way at once. A message
    // without a known id, such as an event, finds no entry and is ignored.
    inspector.addEventListener('message', ({ data }) => {
      const { id, result } = JSON.parse(String(data))
      this.#answers.get(id)?.(result)
      this.#answers.delete(id)
    })
  }

  static async of(options: Options): Promise<OpenResources> {
    const pid = findProcess(options.home, 'main/index.js')
    if (!pid) throw new Error('The app does not run')
    // Node opens its inspector port some time after the signal, so findInspector has to ask until
    // there is an answer.
    process.kill(pid, 'SIGUSR1')
    const inspector = new WebSocket(await findInspector())
    // A WebSocket throws when something is sent before it is open, so no instance exists until
    // then.
    await new Promise((resolve) => inspector.addEventListener('open', resolve, { once: true }))
    return new OpenResources(inspector, pid, options)
  }

  async measure(page: Page): Promise<Resources> {
    const { home, temporaryFolder } = this.#options
    // Must come before the heap is read, or garbage not yet collected would count as held.
    await this.#send('HeapProfiler.collectGarbage')
    // The expression answers with JSON text because the inspector hands back a string by value,
    // but an object only as a reference. The reduce counts by kind: Timeout, Timeout,
    // TCPSocketWrap becomes Timeout 2, TCPSocketWrap 1.
    const main = JSON.parse(
      await this.#evaluate(`JSON.stringify({
        heap: process.memoryUsage().heapUsed,
        handles: process.getActiveResourcesInfo().reduce((counts, kind) => ({ ...counts, [kind]: (counts[kind] ?? 0) + 1 }), {}),
      })`),
    ) as { heap: number; handles: Record<string, number> }
    // A kind that nothing holds at the moment has no key at all, rather than a zero.
    const handles = Object.entries(main.handles).map(([kind, count]) => [`${kind} of the main process`, count])
    return {
      'MB of the main process': main.heap / MEGABYTE,
      ...Object.fromEntries(handles),
      'open files of the main process': readdirSync(`/proc/${this.#pid}/fd`).length,
      processes: findOwnProcesses(home).length,
      'temporary files': listFiles(temporaryFolder).length,
      ...(await measurePage(page)),
    }
  }

  stop(): void {
    this.#inspector.close()
  }

  async #evaluate(expression: string): Promise<string> {
    const { result } = await this.#send('Runtime.evaluate', { expression })
    return String(result.value)
  }

  #send(method: string, params = {}): Promise<{ result: { value: unknown } }> {
    // The resolver is stored after sending, but within the same synchronous run, so no answer can
    // arrive before it.
    const id = ++this.#calls
    this.#inspector.send(JSON.stringify({ id, method, params }))
    return new Promise((resolve) => this.#answers.set(id, resolve))
  }
}

async function findInspector(): Promise<string> {
  while (true) {
    // While the port is closed the fetch rejects, which becomes null and leads to another try.
    const answer = await fetch('http://127.0.0.1:9229/json').catch(() => null)
    if (answer) return ((await answer.json()) as { webSocketDebuggerUrl: string }[])[0]!.webSocketDebuggerUrl
    await wait(20)
  }
}

async function measurePage(page: Page): Promise<Resources> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable')
  await devtools.send('HeapProfiler.collectGarbage')
  const { metrics } = await devtools.send('Performance.getMetrics')
  // Each measurement opens a session of its own, so it is closed again here.
  await devtools.detach()
  const heap = metrics.find(({ name }) => name === 'JSHeapUsedSize')!.value
  const counts = metrics.flatMap(({ name, value }) => (OF_PAGE[name] ? [[OF_PAGE[name], value]] : []))
  return { 'MB of the page': heap / MEGABYTE, ...Object.fromEntries(counts) }
}
