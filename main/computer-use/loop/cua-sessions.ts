/** Lets a model work on the user's desktop: alone, within reach of Escape, and with everything put back at the end. */
import { randomUUID } from 'node:crypto'
import type { DesktopInput, DesktopScreen } from '../desktop/desktop.ts'
import type { AutomationSafety } from '../safety/automation-safety.ts'
import type { DesktopGate, GatePass } from '../safety/desktop-gate.ts'
import type { CuaSessionLock } from '../safety/session-lock.ts'
import { summarizeCuaMetrics } from '../traces/run-metrics.ts'
import { type LoopDependencies, runCuaLoop } from './cua-loop.ts'
import type { CuaSessionOptions, RunCuaSession } from './cua-session.ts'

type Dependencies = LoopDependencies & {
  screen: DesktopScreen
  input: Pick<DesktopInput, 'getCursorPosition'>
  desktopGate: DesktopGate
  sessionLock: Pick<CuaSessionLock, 'acquireCuaLock' | 'releaseCuaLock'>
  safety: AutomationSafety
  stopInputDaemon: () => void
}

export class CuaSessions {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  readonly runCuaSession: RunCuaSession = async (options) => {
    const { desktopGate, sessionLock } = this.#dependencies
    const sessionId = randomUUID()
    try {
      const entry = await desktopGate.tryEnter(sessionId)
      if (!entry.ok) return blockedBy(entry.heldBy)
      try {
        const lock = await sessionLock.acquireCuaLock(sessionId)
        if (!lock.acquired) return blockedBy(lock.blockedBy)
        return await this.#runLocked(options, entry.pass).finally(() => sessionLock.releaseCuaLock())
      } finally {
        entry.pass.leave()
      }
    } finally {
      options.modelAdapter?.dispose()
    }
  }

  async #runLocked(options: CuaSessionOptions, pass: GatePass) {
    const { screen, input, safety, stopInputDaemon } = this.#dependencies
    const { signal: caller, onLock, onUnlock, onAbort } = options
    const controller = new AbortController()
    const ended = new AbortController()
    controller.signal.addEventListener('abort', () => {
      pass.ending()
      onAbort?.()
    })
    const abort = () => controller.abort(caller?.reason)
    const unregister = safety.registerActiveAutomation(controller, 'cua-loop')
    try {
      onLock?.()
      screen.clearTargetDisplayOverride()
      await screen.open().catch(() => {}) // each step would tell what is missing
      screen.cacheTargetDisplay()
      if (caller?.aborted) abort()
      caller?.addEventListener('abort', abort, { signal: ended.signal })
      // The first key must not wait for the program that presses it: it has a second.
      await Promise.all([safety.startEscapeMonitor(controller), input.getCursorPosition().catch(() => {})])
      safety.startSleepGuard()
      return await runCuaLoop(this.#dependencies, options, AbortSignal.any([controller.signal, ended.signal]))
    } finally {
      ended.abort() // what is still on its way must not click any more
      safety.stopSleepGuard()
      unregister()
      safety.stopEscapeMonitor()
      stopInputDaemon()
      screen.clearCachedTargetDisplay()
      screen.clearTargetDisplayOverride()
      onUnlock?.()
    }
  }
}

function blockedBy(holder: string) {
  const summary = `CUA session blocked by: ${holder}. Another task is using the desktop, so try again when it has ended.`
  return { success: false, steps: [], summary, interactionTrace: [], metrics: summarizeCuaMetrics([]) }
}
