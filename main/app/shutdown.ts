/**
 * Ends the app in order. While a quit can still be held back, unfinished work is saved; after that everything that this
 * process started is stopped at once.
 */
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import type { Services } from '../services.ts'
import type { Attempt } from './attempt.ts'
import type { AppMode } from './run-mode.ts'

const DISTILL_QUIT_FLUSH_MS = 10_000

type Dependencies = {
  shell: DesktopShell
  mode: AppMode
  /** A function, because some of the services ask whether the app is quitting. */
  services: () => Services
  attempt: Attempt
  logMain: (message: string) => void
}

export class Shutdown {
  readonly #dependencies: Dependencies
  #quitting = false
  #distillFlushStarted = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** From then on, closing the overlay really closes it. */
  get isQuitting(): boolean {
    return this.#quitting
  }

  /** For an update, whose installer closes the windows by itself. */
  async prepareQuit(): Promise<void> {
    this.#quitting = true
    if (this.#hasDistillWork()) await this.#flushDistillSweep()
  }

  cancelQuit(): void {
    this.#quitting = false
    this.#distillFlushStarted = false
  }

  /** Called with the first overlay of the process; without one a quit goes straight to `stopServices`. */
  installBeforeQuitSteps(): void {
    const { app } = this.#dependencies.shell
    app.onBeforeQuit((quit) => {
      this.#quitting = true
      this.#stopBackgroundWork()
      if (!this.#hasDistillWork()) {
        this.#stopMemoryServices()
        return
      }
      quit.hold()
      this.#flushDistillSweep()
        .then(() => this.#stopMemoryServices())
        .then(() => app.quit())
    })
  }

  /** The process ends right after, so nothing here is waited for. */
  stopServices(): void {
    const services = this.#dependencies.services()
    const stop = (name: string, step: () => unknown) => this.#dependencies.attempt(`[quit] ${name} did not stop`, step)

    stop('dream scheduler', () => services.dreamScheduler.stopDreamScheduler())
    // Where no overlay was ever open, they still run.
    this.#stopBackgroundWork()
    this.#stopMemoryServices()
    stop('Ollama daemon', () => services.ollamaDaemon.stopOllamaDaemon())
    stop('Claude daemon', () => services.claudeDaemon.stop())
    stop('Codex daemon', () => services.codexDaemon.stop())
    stop('Gemini daemon', () => services.geminiDaemon.stop())
    stop('skills', () => services.skillManager.shutdown())
    stop('messaging bridge', () => services.externalBridgeServer.close())
    stop('messaging daemon', () => services.messagingDaemon.close())
    stop('likes', () => services.likes.close())
    stop('side backends', () => services.sideBackends.killSideBackends())
    stop('Ollama bridge', () => services.ollamaClaudeBridge.stop())
    stop('embedded browsers', () => services.embeddedBrowserManager.destroyAll())
    stop('browser extension bridge', () => services.chromeExtensionBridge.stop())
    stop('connector checks', () => services.healthDaemon.stop())
    stop('connector sign-ins', () => services.connectorSignIns.close())
    stop('MCP sign-ins', () => services.mcpOAuthManager.shutdown())
    stop('MCP connections', () => services.mcpClient.closeAll())
    stop('MCP connections of the agents', () => services.agentMcpTools.close())
    stop('channel files', () => services.channelFileWatcher.closeAll())
    stop('orb databases', () => services.orbHost.closeAllOrbDatabases())
    stop('automations', () => services.desktopSafety.close())
    stop('desktop', () => services.desktop.close())
    stop('accessibility reader', () => services.elementReader.close())
    stop('accessibility bridge', () => services.elementActions.close())
    stop('driven browser', () => services.drivenBrowser.close())
    stop('installs', () => services.bootstrapJobRunner.close())
    stop('programs', () => services.programs.close())
    stop('main chat', () => services.tarvioEngine.resetForAccountProfile())
    stop('chat database', () => services.chatHistory.closeChatsDb())
    stop('deliberations', () => services.channelDeliberationEngine.close())
    stop('channel database', () => services.channelDatabase.close())
    stop('subscriptions', () => services.accountSubscriptions.close())
    stop('event bus', () => services.agentEventBuses.closeAgentEventBus())
    stop('memories', () => services.organisationMemories.close())
    stop('usage ledger', () => services.creditTracker.destroy())
    this.#dependencies.logMain('[app] everything is stopped')
  }

  /**
   * Decided one turn later: a sign-out, the hand-over from onboarding and a crash replace the last window by another.
   */
  async quitWithoutWindows(): Promise<void> {
    const { shell, mode, services } = this.#dependencies
    await new Promise(setImmediate)
    const replaced = shell.windows.all().length > 0 || services().overlay.awaitsToggleAfterCrash
    const staysOpen = process.platform === 'darwin' && shell.app.staysReachable
    if (mode === 'desktop' && !replaced && !staysOpen) shell.app.quit()
  }

  #stopBackgroundWork() {
    const { externalChannelWatcher, cliProcesses, dailyMemory, desktopSafety } = this.#dependencies.services()
    const { agentManager, claudeCodeManager, codexManager, geminiManager } = this.#dependencies.services()
    const { attempt } = this.#dependencies
    // Nobody types for the user any more, and the windows that were hidden meanwhile have the time to come back.
    attempt('[quit] automations did not stop', () => desktopSafety.stopAllAutomation('The app is quitting'))
    attempt('[quit] external channels did not stop', () => externalChannelWatcher.stopExternalChannelWatcher())
    // First those who wait for a coding CLI: they would take its end for a failure, and tell the user of it at the next start.
    attempt('[quit] agents did not stop', () => agentManager.shutdown())
    attempt('[quit] Claude Code sessions did not stop', () => claudeCodeManager.endAllSessions())
    attempt('[quit] Codex sessions did not stop', () => codexManager.endAllSessions())
    attempt('[quit] Gemini sessions did not stop', () => geminiManager.endAllSessions())
    attempt('[quit] coding CLIs did not stop', () => cliProcesses.cleanupAll())
    attempt('[quit] orphan sweep did not stop', () => cliProcesses.stopOrphanReaper())
    attempt('[quit] daily memory did not stop', () => dailyMemory.stopDailyMemoryTimers())
  }

  /** What agents have told each other lately may not have reached the memory yet. */
  #hasDistillWork() {
    const { distillSweep } = this.#dependencies.services()
    return !this.#distillFlushStarted && distillSweep.isRunning()
  }

  #flushDistillSweep() {
    this.#distillFlushStarted = true
    const { distillSweep } = this.#dependencies.services()
    return this.#dependencies.attempt('[distill] flush error', () => distillSweep.flush(DISTILL_QUIT_FLUSH_MS))
  }

  async #stopMemoryServices() {
    const { distillSweep, vaultRpc } = this.#dependencies.services()
    const { attempt } = this.#dependencies
    attempt('[distill] sweep did not stop', () => distillSweep.stopDistillSweep())
    await attempt('[vault-rpc] stop error', () => vaultRpc.stopVaultRpc())
  }
}
