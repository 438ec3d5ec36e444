/**
 * Hands whole desktop tasks to Claude Code, whoever gives them: one after the other, with the desktop to itself. What goes wrong is
 * told in the result of the task.
 */
import { randomUUID } from 'node:crypto'
import type { ComputerUseEvent, ComputerUseStatus } from '../../../window-bridge/computer-use.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { DesktopGate } from '../safety/desktop-gate.ts'
import type { ComputerUseFileLock } from './computer-use-file-lock.ts'
import type { PtyClaudeSession } from './pty-claude-session.ts'

/**
 * Leaves out the task at work: with one running and five waiting, the next one is refused.
 */
const MAX_QUEUED_TASKS = 5
const TASK_TIMEOUT_MS = 300_000
const MIN_TASK_TIMEOUT_MS = 90_000
/**
 * Given to the gate and then anew to the file lock, so both waits together may take about two
 * minutes.
 */
const LOCK_TIMEOUT_MS = 60_000
const LOGGED_LENGTH = 80

/**
 * Failures fill errors, but a task taken back from the queue has success false with errors and
 * result both empty, and one refused or dropped by a shutdown is told so in result alone.
 */
export type ComputerUseTaskResult = {
  success: boolean
  /** What Claude Code answered, also the part that was there when the task was stopped. */
  result: string
  errors: string[]
  /**
   * Counts from the moment the task leaves the queue, session start and wait for the desktop
   * included; 0 if it never got there.
   */
  durationMs: number
  costUsd: null
  taskId: string
  /** A data URL, when it was asked for. */
  finalScreenshot?: string
}

export type DispatchOptions = {
  /** 5 minutes by default, 90 seconds at least. */
  timeoutMs?: number
  returnScreenshot?: boolean
  /** Takes the task back, whether it still waits or runs already. */
  signal?: AbortSignal
}

type Task = {
  taskId: string
  text: string
  options: DispatchOptions
  answer: (outcome: Outcome) => void
}
/**
 * Laid over the defaults in dispatch, so what is left out reads as failure, no text and no errors.
 * It can't change costUsd or taskId.
 */
type Outcome = Partial<Pick<ComputerUseTaskResult, 'success' | 'result' | 'errors' | 'durationMs' | 'finalScreenshot'>>

/** From the start of its session to its answer. */
type CurrentTask = { task: Task; startedAt: number; stop: AbortController; isRunning: boolean }
type Desktop = { ending: () => void; release: () => void }

type Dependencies = {
  session: Pick<PtyClaudeSession, 'state' | 'start' | 'runTask' | 'shutdown'>
  desktopGate: DesktopGate
  fileLock: Pick<ComputerUseFileLock, 'acquire'>
  captureScreenshot: () => Promise<string>
  log: (message: string) => void
}

/**
 * dispatch puts a task into #queue, #pump takes them out one at a time, and #execute leads each
 * through session start, gate, file lock and run to its answer. A stop goes through the
 * AbortController of #current: it shuts the session down so that the pending step can end, and the
 * answer then comes from #execute or #run, not from the stopping call. A successful task leaves
 * the session open for the next one.
 */
export class ComputerUseDispatcher {
  readonly #dependencies: Dependencies
  readonly #queue: Task[] = []
  readonly #listeners = new Set<(event: ComputerUseEvent) => void>()
  /**
   * Set for the whole of #execute, null between two tasks. isRunning is true from just before
   * runTask until the screenshot is done.
   */
  #current: CurrentTask | null = null
  /**
   * True from the first task until the queue is found empty, so that a single loop works at a
   * time.
   */
  #isPumping = false
  #isShutDown = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Never rejects. */
  dispatch(text: string, options: DispatchOptions = {}): Promise<ComputerUseTaskResult> {
    const taskId = randomUUID()
    const { promise, resolve } = Promise.withResolvers<ComputerUseTaskResult>()
    const answer = (outcome: Outcome) =>
      resolve({ success: false, result: '', errors: [], durationMs: 0, costUsd: null, taskId, ...outcome })
    // A signal fires once, and a listener added after that would wait in vain, so one that is
    // already aborted is answered here.
    const { signal } = options
    if (this.#isShutDown) answer({ result: 'dispatcher is shut down' })
    else if (!text.trim()) answer({ errors: ['Missing task.'] })
    else if (signal?.aborted) answer({})
    else if (this.#current?.isRunning && this.#queue.length >= MAX_QUEUED_TASKS) {
      answer({ errors: ['queue full — desktop control is busy'] })
    } else {
      // The queue is tried first. The second part compares ids, so that a late signal can't stop
      // the task of somebody else.
      const takeBack = () => this.abort(taskId) || (this.#current?.task.taskId === taskId && this.abortCurrent())
      signal?.addEventListener('abort', takeBack)
      // A signal may outlive its task, so the listener goes once the task is answered.
      void promise.then(() => signal?.removeEventListener('abort', takeBack))
      this.#enqueue({ taskId, text, options, answer })
    }
    return promise
  }

  status(): ComputerUseStatus {
    const queueDepth = this.#queue.length
    // A current task that still starts or waits for the desktop shows as 'starting', without id or
    // text, and isn't part of queueDepth.
    if (!this.#current?.isRunning) return { state: this.#isPumping ? 'starting' : 'idle', queueDepth }
    const { taskId, text } = this.#current.task
    return { state: 'running', currentTaskId: taskId, currentTaskText: text, queueDepth }
  }

  /** Takes back a task that still waits; false when it doesn't. */
  abort(taskId: string): boolean {
    const index = this.#queue.findIndex((task) => task.taskId === taskId)
    if (index === -1) return false
    const [task] = this.#queue.splice(index, 1)
    this.#log(`user aborted queued task ${taskId}`)
    this.#emit({ type: 'task-aborted', taskId, reason: 'user' })
    task!.answer({})
    return true
  }

  /** Also one whose session is still starting, or that waits for the desktop. */
  abortCurrent(): boolean {
    // A second stop answers false, as the first is still being carried out.
    if (!this.#current || this.#current.stop.signal.aborted) return false
    this.#log(`user requested abort of current task ${this.#current.task.taskId}`)
    // Calls the listeners before it returns: session.shutdown and, once #run has begun,
    // desktop.ending.
    this.#current.stop.abort()
    return true
  }

  /** Ends what is at work and forgets what was said: the next task begins with a new session. */
  async endSession(): Promise<void> {
    // Emptied before the current task is stopped, or the pump would go on with the next one.
    for (const { taskId, answer } of this.#queue.splice(0)) {
      this.#emit({ type: 'task-aborted', taskId, reason: 'queue-cleanup' })
      answer({ result: 'dispatcher shut down' })
    }
    this.#current?.stop.abort()
    // The abort listener calls shutdown too, but nobody waits for that call.
    await this.#dependencies.session.shutdown()
  }

  async shutdown(): Promise<void> {
    if (this.#isShutDown) return
    // Set before the first wait, so that tasks given meanwhile are refused.
    this.#isShutDown = true
    this.#log('shutdown initiated')
    await this.endSession()
    this.#log('shutdown complete')
  }

  on(listener: (event: ComputerUseEvent) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  // ---- one after the other

  /** While no task runs yet, the one that came last is the next. */
  #enqueue(task: Task) {
    if (!this.#current?.isRunning) {
      // If 'a' and then 'b' come while a session starts, the queue reads b, a. The pump at work
      // finds them at its next shift, and no task-queued is told.
      this.#queue.unshift(task)
      void this.#pump()
      return
    }
    const queueDepth = this.#queue.push(task)
    this.#emit({ type: 'task-queued', taskId: task.taskId, task: task.text, queueDepth })
    this.#log(`queued task ${task.taskId} (depth=${queueDepth})`)
  }

  async #pump() {
    if (this.#isPumping) return
    this.#isPumping = true
    // Tasks that come while one is carried out are found by the next shift. Nothing is awaited
    // between an empty shift and the reset of the flag, so no task can slip in there and be left
    // lying.
    for (let task = this.#queue.shift(); task; task = this.#queue.shift()) await this.#execute(task)
    this.#isPumping = false
  }

  async #execute(task: Task): Promise<void> {
    const stop = new AbortController()
    const current: CurrentTask = { task, startedAt: Date.now(), stop, isRunning: false }
    this.#current = current
    // Registered before the first step, so one stop reaches a session that is starting as well as
    // one at work.
    stop.signal.addEventListener('abort', () => void this.#dependencies.session.shutdown())
    try {
      await this.#startSession(current)
      const desktop = await this.#takeDesktop(current)
      try {
        await this.#run(current, desktop)
      } finally {
        desktop.release()
      }
    } catch (error) {
      // The stop is asked first, as it makes other steps fail: a start that rejects because of it
      // is told as 'aborted by user', not as a failed start.
      if (stop.signal.aborted) this.#answerAborted(current, 'user')
      else this.#answerFailed(current, error instanceof TaskFailure ? error : new TaskFailure(errorMessage(error)))
    } finally {
      this.#current = null
    }
  }

  async #startSession({ task, stop }: CurrentTask): Promise<void> {
    const { session } = this.#dependencies
    if (session.state === 'ready') return
    this.#log(`starting pty session for task ${task.taskId}`)
    await session.shutdown() // of one that has crashed, or is still ending
    // The stop may have come while shutdown was awaited. Its own call to shutdown was made before
    // and wouldn't end a session started now.
    stop.signal.throwIfAborted()
    try {
      await session.start()
    } catch (error) {
      throw new TaskFailure(errorMessage(error), { result: 'session start failed' })
    }
  }

  /** The gate keeps other models of this app out, the file those of its other copies. */
  async #takeDesktop({ stop: { signal } }: CurrentTask): Promise<Desktop> {
    const { desktopGate, fileLock } = this.#dependencies
    const busy = (reason: string) =>
      new TaskFailure(reason, { errors: ['could not acquire computer-use lock', reason] })
    const pass = await desktopGate.enter('control_computer', LOCK_TIMEOUT_MS, signal)
    if (!pass) throw busy('another model is using the desktop')
    // A stop during this wait rejects. The pass must go back then, or the gate would stay held by
    // a task that has ended.
    const lock = await fileLock.acquire(LOCK_TIMEOUT_MS, signal).catch((error) => {
      pass.leave()
      throw error
    })
    if (!lock.ok) {
      pass.leave()
      throw busy(lock.reason)
    }
    return {
      ending: () => pass.ending(),
      release() {
        // The file lock goes first, so whoever comes through the gate next doesn't find the folder
        // of this task.
        lock.release()
        pass.leave()
      },
    }
  }

  /** Ends once nothing can move the mouse any more. */
  async #run(current: CurrentTask, desktop: Desktop): Promise<void> {
    const { session } = this.#dependencies
    const { task, startedAt, stop } = current
    const { taskId, text, options } = task
    // Missing or 0 gives 300000, 30000 is raised to 90000, and 600000 stays.
    const timeoutMs = Math.max(options.timeoutMs || TASK_TIMEOUT_MS, MIN_TASK_TIMEOUT_MS)
    // A signal that has fired already wouldn't call the listener added below.
    stop.signal.throwIfAborted()
    stop.signal.addEventListener('abort', desktop.ending)
    // From here on new tasks line up at the end, and the limit of the queue counts.
    current.isRunning = true
    this.#emit({ type: 'task-started', taskId, task: text })
    this.#log(`task-started ${taskId}: ${text.slice(0, LOGGED_LENGTH)}`)
    const { success, isTimedOut, finalText, errors } = await session.runTask(text, { timeoutMs })
    // Taken while the desktop is still held, so it shows what this task left behind.
    const finalScreenshot = success && options.returnScreenshot ? await this.#captureScreenshot() : undefined
    current.isRunning = false

    const durationMs = Date.now() - startedAt
    // The order decides: a stop can make the session look failed, so it is asked before time-out
    // and crash, and it wins even over a success.
    if (stop.signal.aborted) this.#answerAborted(current, 'user', finalText)
    else if (isTimedOut) {
      const error = `task timed out after ${timeoutMs}ms (partial output preserved below)`
      this.#answerAborted(current, 'timeout', finalText, error)
    } else if (session.state === 'crashed') {
      // Followed by task-failed from #answerFailed, so a crash gives two events.
      this.#emit({ type: 'session-crashed' })
      this.#answerFailed(current, new TaskFailure(errors.join('; '), { result: finalText }))
    } else {
      this.#log(`task ${taskId} finished success=${success}`)
      // Also told for a failure without a crash; the event then carries success false.
      this.#emit({ type: 'task-finished', taskId, durationMs, success })
      task.answer({ success, result: finalText, errors, durationMs, ...(finalScreenshot && { finalScreenshot }) })
    }
    // Anything but an undisturbed success costs the session. The caller has the answer by now, but
    // #execute releases the desktop only after the shutdown below has ended.
    if (success && !stop.signal.aborted) return
    desktop.ending()
    await session.shutdown()
  }

  async #captureScreenshot(): Promise<string | undefined> {
    try {
      return await this.#dependencies.captureScreenshot()
    } catch (error) {
      // A missing picture doesn't turn a success into a failure.
      this.#log(`no final screenshot: ${errorMessage(error)}`)
      return undefined
    }
  }

  // ---- bad ends

  #answerAborted({ task, startedAt }: CurrentTask, reason: 'user' | 'timeout', result = '', error = 'aborted by user') {
    this.#log(`task ${task.taskId} aborted (${reason})`)
    this.#emit({ type: 'task-aborted', taskId: task.taskId, reason })
    task.answer({ result, errors: [error], durationMs: Date.now() - startedAt })
  }

  #answerFailed({ task, startedAt }: CurrentTask, { message, outcome }: TaskFailure) {
    this.#log(`task ${task.taskId} failed: ${message}`)
    this.#emit({ type: 'task-failed', taskId: task.taskId, error: message })
    // outcome comes last and may replace errors: a busy desktop gives the caller two entries,
    // while log and event name just the reason.
    task.answer({ errors: [message], durationMs: Date.now() - startedAt, ...outcome })
  }

  #emit(event: ComputerUseEvent) {
    // Runs inside the step that tells the event, before the task is answered.
    for (const listener of this.#listeners) listener(event)
  }

  #log(message: string) {
    this.#dependencies.log(`[dispatcher] ${message}`)
  }
}

/** Carries what the giver of the task is told. */
class TaskFailure extends Error {
  readonly outcome: Outcome

  constructor(message: string, outcome: Outcome = {}) {
    super(message)
    this.outcome = outcome
  }
}
