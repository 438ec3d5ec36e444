/** Keeps what agents did in their browsers, each action with a picture of the page after it, so that the user can look back. */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type {
  BrowserActivityUpdate,
  BrowserRecordingEntry,
  BrowserRecordingRun,
} from '../../../window-bridge/browser.ts'
import { actionLabel } from '../../../window-bridge/browser-action-label.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isText, recordOf } from '../../../window-bridge/shapes.ts'
import { appendLine } from '../../files/append-line.ts'
import { FollowedJsonLines } from '../../files/followed-json-lines.ts'
import { isFileName } from '../../files/is-file-name.ts'
import type { BrowserToolResult } from './action-result.ts'
import type { ConfirmationTarget } from './element-targets.ts'
import type { EmbeddedBrowserSession } from './embedded-browser-session.ts'

/**
 * Actions that change what the page shows. Others, and failed ones, neither start a run nor
 * prolong it.
 */
const RECORDED = ['open', 'navigate', 'click', 'type', 'press', 'scroll', 'back', 'forward', 'new_tab']
/**
 * Five minutes, counted from the last recorded action and not from the start, so a busy run can
 * last much longer.
 */
const MAX_PAUSE_IN_RUN_MS = 300_000
const JPEG_QUALITY = 85

type Dependencies = {
  locateAgentDir: (agentId: string) => string
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}
/**
 * The run as it goes on, kept in memory and sent to the windows. The runs listed later are put
 * together from the file instead.
 */
type Run = Omit<BrowserActivityUpdate, 'agentId'>
type RecordedAction = {
  session: EmbeddedBrowserSession
  action: string
  params: Record<string, unknown>
  result: BrowserToolResult
  /** What was typed into; null when that couldn't be told. */
  target: ConfirmationTarget | null
}

/**
 * Checks just the fields by which entries are grouped and sorted; the others are taken as they
 * are.
 */
const isEntry = recordOf<Pick<BrowserRecordingEntry, 'ts' | 'action' | 'runId'>>({
  ts: isNumber,
  action: isText,
  runId: isText,
})

export class BrowserRecordings {
  readonly #dependencies: Dependencies
  /**
   * The current run of each agent. It isn't read back from disk, so after a restart the next
   * action begins a new one.
   */
  readonly #runs = new Map<string, Run>()
  /** Entries are written in the order of the actions. */
  readonly #lastWrites = new Map<string, Promise<void>>()
  readonly #followed = new FollowedJsonLines()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- recording

  /** Goes on while the agent does. */
  appendRecordingEntry(recorded: RecordedAction): Promise<void> {
    const { session, action, result } = recorded
    if (!RECORDED.includes(action) || !result.success) return Promise.resolve()
    // The moment of the action, not of the writing: it dates the entry, names the picture and
    // decides which run this belongs to.
    const ts = this.#dependencies.now()
    const folder = join(this.#dependencies.locateAgentDir(session.agentId), 'browser-recordings')
    // Chosen before anything is awaited, so the entry stays with this run even if the run is ended
    // before the write.
    const run = this.#beginRecordingRun(session.agentId, ts)
    // Taken at once: the next action may begin while an earlier entry is written.
    const picture = session.captureSince(ts, JPEG_QUALITY)
    const earlier = this.#lastWrites.get(session.agentId) ?? Promise.resolve()
    // A failure is logged and caught here, so the promise stored for the next entry doesn't reject
    // and one bad write doesn't block those after it.
    const write = earlier
      .then(async () => this.#write(recorded, run, ts, folder, await picture))
      .catch((error) => this.#dependencies.log(`Failed to record ${action}: ${errorMessage(error)}`))
    this.#lastWrites.set(session.agentId, write)
    return write
  }

  /**
   * Picture first, then the line in the index, then the news to the windows, so that what they
   * hear of has been written, or its failure logged, by then.
   */
  async #write(
    { session, action, params, result, target }: RecordedAction,
    run: Run,
    ts: number,
    folder: string,
    picture: Buffer | null,
  ) {
    const { log } = this.#dependencies
    // Null when there was no picture or it couldn't be saved; the entry is written all the same.
    const screenshotFile = picture && (await this.#savePicture(folder, `${ts}-${action}.jpg`, picture))
    const { pageTitle = '', pageUrl = '' } = result
    await mkdir(folder, { recursive: true }) // no picture has made it where the browser closed at once
    // Used for the entry and for the label below, so a masked text reaches neither the file nor
    // the windows.
    const kept = action === 'type' ? maskPassword(params, target) : params
    const entry: BrowserRecordingEntry = {
      ts,
      action,
      params: kept,
      pageTitle,
      pageUrl,
      screenshotFile,
      runId: run.runId,
    }
    try {
      appendLine(join(folder, 'index.jsonl'), JSON.stringify(entry))
    } catch (error) {
      log(`Failed to append to index.jsonl: ${errorMessage(error)}`)
    }
    run.actionCount++
    run.currentAction = action
    run.currentActionLabel = actionLabel(action, kept)
    // An action without a title or address leaves the last known ones standing; the same goes for
    // a missing picture.
    run.pageTitle = pageTitle || run.pageTitle
    run.pageUrl = pageUrl || run.pageUrl
    run.latestScreenshotFile = screenshotFile ?? run.latestScreenshotFile
    this.#tell(session.agentId, run)
  }

  /**
   * Returns the bare name, which goes into the entry; getScreenshot puts the folder in front of it
   * again.
   */
  async #savePicture(folder: string, name: string, picture: Buffer): Promise<string | null> {
    const path = join(folder, 'screenshots', name)
    try {
      await mkdir(dirname(path), { recursive: true })
      await writeFile(path, picture)
      return name
    } catch (error) {
      this.#dependencies.log(`Failed to write screenshot: ${errorMessage(error)}`)
      return null
    }
  }

  #beginRecordingRun(agentId: string, now: number): Run {
    const current = this.#runs.get(agentId)
    // With the last action at 1,000,000, one at 1,299,999 continues the run and one at 1,300,000
    // begins a new one.
    if (current && now - current.latestAt < MAX_PAUSE_IN_RUN_MS) {
      current.latestAt = now
      return current
    }
    // Tells the windows that the old run is completed before the new one takes its place.
    this.endRecordingRun(agentId)
    const random = Math.random().toString(36).slice(2, 8)
    const run: Run = {
      runId: `run-${now.toString(36)}-${random}`,
      status: 'active',
      startedAt: now,
      latestAt: now,
      actionCount: 0,
      currentAction: '',
      currentActionLabel: '',
      pageTitle: '',
      pageUrl: '',
      latestScreenshotFile: null,
    }
    this.#runs.set(agentId, run)
    this.#dependencies.log(`New recording run ${run.runId} for agent ${agentId}`)
    return run
  }

  /**
   * Does nothing for an agent without a run, so it may be called more than once.
   */
  endRecordingRun(agentId: string): void {
    const run = this.#runs.get(agentId)
    this.#runs.delete(agentId)
    if (!run) return
    run.status = 'completed' // also for the last action, which may still be on its way to the disk
    // A run with nothing written yet is not announced here. If its first entry is still being
    // written, #write announces it afterwards, already as completed.
    if (run.actionCount > 0) this.#tell(agentId, run)
  }

  #tell(agentId: string, run: Run) {
    this.#dependencies.broadcastToWindows('tarvio:browser-activity-update', { agentId, ...run })
  }

  // ---- looking back

  async listRuns(agentId: string): Promise<BrowserRecordingRun[]> {
    const runs = new Map<string, BrowserRecordingRun>()
    for (const { runId, ts, screenshotFile = null } of await this.#readEntries(agentId)) {
      // Entries come in the order of the file: the first of a run sets its start, and each later
      // one moves its end.
      const run = runs.get(runId) ?? { runId, startedAt: ts, endedAt: ts, actionCount: 0, firstScreenshot: null }
      run.endedAt = ts
      run.actionCount++
      // The first entry that has a picture, which need not be the first entry.
      run.firstScreenshot ??= screenshotFile
      runs.set(runId, run)
    }
    // Newest run first, whereas getRun gives its entries oldest first.
    return [...runs.values()].sort((a, b) => b.startedAt - a.startedAt)
  }

  async getRun(agentId: string, runId: string): Promise<BrowserRecordingEntry[]> {
    const entries = await this.#readEntries(agentId)
    return entries.filter((entry) => entry.runId === runId).sort((a, b) => a.ts - b.ts)
  }

  async getScreenshot(agentId: string, name: string): Promise<string | null> {
    // The name becomes part of a path, so whatever isn't a plain file name is answered like a
    // missing picture.
    if (!isFileName(name)) return null
    try {
      const path = join(this.#dependencies.locateAgentDir(agentId), 'browser-recordings', 'screenshots', name)
      return `data:image/jpeg;base64,${await readFile(path, 'base64')}`
    } catch {
      return null
    }
  }

  /** A line that a crash has torn is left out. */
  async #readEntries(agentId: string): Promise<BrowserRecordingEntry[]> {
    const path = join(this.#dependencies.locateAgentDir(agentId), 'browser-recordings', 'index.jsonl')
    try {
      return (await this.#followed.read(path)).filter((entry): entry is BrowserRecordingEntry => isEntry(entry))
    } catch (error) {
      // It has done nothing yet.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      // No file yet means no runs; other errors have been thrown on to the caller.
      return []
    }
  }
}

/** Where it isn't known what was typed into, it may have been a password. */
function maskPassword(params: Record<string, unknown>, target: ConfirmationTarget | null): Record<string, unknown> {
  const { text } = params
  // "abc" typed into a password field, or into something unknown, is kept as "***": the length
  // stays. Text for a known field of another type is kept as it is.
  const isSecret = !target?.tagName || target.inputType === 'password'
  return isSecret && typeof text === 'string' ? { ...params, text: '*'.repeat(text.length) } : params
}
