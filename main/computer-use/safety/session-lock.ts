/**
 * Keeps a second copy of the app from using the mouse and keyboard at the same time. Within the app `DesktopGate` does that. The
 * file also tells which input daemon is at work, so that the next session can end one whose app has crashed.
 */
import { randomUUID } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isText, orNull, recordOf } from '../../../window-bridge/shapes.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { parseJson } from '../../parse-json.ts'
import { isProcessRunning } from '../../programs/is-process-running.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'

const MAX_ATTEMPTS = 10
const PROCESS_LIST_TIMEOUT_MS = 2_000
/** The age of a process is told in whole seconds. */
const ROUNDING_MS = 2_000
/** Others that clear away a file left behind may just then have taken this one for it. */
const SETTLE_MS = 50
const ELAPSED = /(?:(?:(\d+)-)?(\d+):)?(\d+):(\d+)/

type Lock = {
  sessionId: string
  sessionPid: number
  daemonPid: number | null
  acquiredAt: number
}
const isLock = recordOf<Lock>({
  sessionId: isText,
  sessionPid: isNumber,
  daemonPid: orNull(isNumber),
  acquiredAt: isNumber,
})

type Dependencies = { homeFolder: string; programs: Pick<LocalPrograms, 'run'> }

export class CuaSessionLock {
  readonly #path: string
  readonly #programs: Dependencies['programs']

  constructor({ homeFolder, programs }: Dependencies) {
    this.#path = join(homeFolder, '.tarvio', 'cua.lock')
    this.#programs = programs
  }

  /** `blockedBy` is the id of the other session, or says why the file can't be written. */
  async acquireCuaLock(sessionId: string): Promise<{ acquired: true } | { acquired: false; blockedBy: string }> {
    const lock: Lock = { sessionId, sessionPid: process.pid, daemonPid: null, acquiredAt: Date.now() }
    try {
      mkdirSync(dirname(this.#path), { recursive: true })
      for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
        const isCreated = this.#create(lock)
        if (isCreated) await wait(SETTLE_MS)
        const text = this.#read()
        if (text === null) continue // it was released meanwhile
        if (isCreated && text === JSON.stringify(lock)) return { acquired: true }
        const found = parseJson(text)
        if (isLock(found)) {
          const { sessionPid, daemonPid } = found
          const isHeld = await this.#isStillRunning(sessionPid)
          if (isHeld && sessionPid !== process.pid) return { acquired: false, blockedBy: found.sessionId }
          if (isHeld) {
            writeFileAtomically(this.#path, JSON.stringify({ ...lock, daemonPid }))
            return { acquired: true }
          }
          if (daemonPid && (await this.#isStillRunning(daemonPid))) endProcess(daemonPid)
        }
        this.#remove(text)
      }
      return { acquired: false, blockedBy: `${this.#path}, which others keep changing` }
    } catch (error) {
      return { acquired: false, blockedBy: `${this.#path}, which can't be written: ${errorMessage(error)}` }
    }
  }

  recordDaemonPid(daemonPid: number): void {
    try {
      const lock = parseJson(this.#read() ?? '')
      if (!isLock(lock) || lock.sessionPid !== process.pid) return
      writeFileAtomically(this.#path, JSON.stringify({ ...lock, daemonPid }))
    } catch {
      // Only a crash would have needed it.
    }
  }

  releaseCuaLock(): void {
    try {
      const lock = parseJson(this.#read() ?? '')
      if (!isLock(lock) || lock.sessionPid === process.pid) rmSync(this.#path, { force: true })
    } catch {
      // It no longer counts when this process has ended.
    }
  }

  /** Others never see half of it. False when there is one already. */
  #create(lock: Lock): boolean {
    const whole = `${this.#path}.${randomUUID()}`
    writeFileSync(whole, JSON.stringify(lock))
    try {
      linkSync(whole, this.#path)
      return true
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
      throw error
    } finally {
      rmSync(whole, { force: true })
    }
  }

  #read(): string | null {
    try {
      return readFileSync(this.#path, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
      throw error
    }
  }

  /** Another copy of the app may have put its own in the place meanwhile, which then goes back. */
  #remove(text: string): void {
    const aside = `${this.#path}.${randomUUID()}`
    try {
      renameSync(this.#path, aside)
      if (readFileSync(aside, 'utf8') !== text) linkSync(aside, this.#path)
    } catch (error) {
      if (!['ENOENT', 'EEXIST'].includes((error as NodeJS.ErrnoException).code!)) throw error
    } finally {
      rmSync(aside, { force: true })
    }
  }

  /** After a restart of the computer the same numbers belong to other programs, which are younger than the file. */
  async #isStillRunning(pid: number): Promise<boolean> {
    if (!isProcessRunning(pid)) return false
    const { output } = await this.#programs.run('/bin/ps', ['-o', 'etime=', '-p', String(pid)], PROCESS_LIST_TIMEOUT_MS)
    const [found, days = 0, hours = 0, minutes, seconds] = ELAPSED.exec(output) ?? []
    if (!found) return isProcessRunning(pid)
    const age = ((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds)
    const writtenAt = statSync(this.#path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
    return Date.now() - age * 1_000 <= writtenAt + ROUNDING_MS
  }
}

function endProcess(pid: number): void {
  try {
    process.kill(pid, 'SIGTERM')
  } catch {
    // It has ended meanwhile.
  }
}
