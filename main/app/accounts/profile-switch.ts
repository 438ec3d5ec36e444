/**
 * Signing in or out changes whose data the whole app works on. The services stay the same ones: a switch closes what they
 * hold of one account, mounts the other and lets them read anew. A new service with data of the account gets its line here.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { Services } from '../../services.ts'
import type { Attempt } from '../attempt.ts'
import { backfillChannels } from '../channel-backfill.ts'
import { PROFILE_NOTES, type QueueProfileSwitch } from './account-profile.ts'
import type { AccountProfiles } from './account-profiles.ts'

type Dependencies = {
  accounts: AccountProfiles
  /** A function, because some of the services start a switch themselves. */
  services: () => Services
  attempt: Attempt
  log: (message: string) => void
}

export class ProfileSwitch {
  readonly #dependencies: Dependencies
  #lastSwitch: Promise<void> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  readonly queueProfileSwitch: QueueProfileSwitch = (userId, reason) => {
    const run = this.#lastSwitch.then(() => this.#switchAccountProfile(userId?.trim() || null, reason))
    this.#lastSwitch = run.catch(() => {})
    return run
  }

  async #switchAccountProfile(userId: string | null, reason: string) {
    const { accounts, log } = this.#dependencies
    const mounted = accounts.getActiveProfile()
    if (userId && userId === mounted?.clerkUserId) {
      return log(`[profiles] profile already mounted for ${mounted.profileId} (${reason})`)
    }
    if (!userId && !mounted) return log(`[profiles] signed-out profile already active (${reason})`)

    log(`[profiles] switching profile (${reason}) -> ${userId ? 'signed-in' : 'signed-out'}`)
    await this.#stopWork(reason)
    // In one run without a pause: whoever asked a service in between would open the old account's files again, or save
    // what is still loaded of it into the new account's.
    this.#closeFiles()
    const mounting = this.#mount(userId)
    this.#resetServices(reason)

    await this.#resumeWork(reason)
    if (!mounting.ok) throw mounting.error
  }

  async #stopWork(reason: string) {
    const services = this.#dependencies.services()
    await this.#step('daemon stop', () => services.messagingDaemon.stopDaemonForProfileSwitch(reason))
    await this.#step('vault stop', () => services.vaultRpc.stopVaultRpc())
    await this.#step('distill stop', () => services.distillSweep.stopDistillSweep())
    await this.#step('dream stop', () => services.dreamScheduler.stopDreamScheduler())
    await this.#step('agent unload', () => services.agentManager.unloadForProfileSwitch())
    services.customMcpServers.leaveAccount()
    await this.#step('MCP sign-ins stop', () => services.mcpOAuthManager.shutdown())
    await this.#step('MCP close', () => services.mcpClient.closeAll())
    await this.#step('MCP close for agents', () => services.agentMcpTools.close())
  }

  #closeFiles() {
    const services = this.#dependencies.services()
    // A chat or an import may have made more of them during the steps before, and the next user would have them too.
    this.#stepAtOnce('agent unload', () => services.agentManager.unloadForProfileSwitch())
    // Whoever comes next must not be answered out of these conversations, nor out of one that began during the steps before.
    this.#stepAtOnce('Claude daemon stop', () => services.claudeDaemon.stop())
    this.#stepAtOnce('Codex daemon stop', () => services.codexDaemon.stop())
    this.#stepAtOnce('Gemini daemon stop', () => services.geminiDaemon.stop())
    this.#stepAtOnce('automations stop', () => services.desktopSafety.stopAllAutomation('The account is changing'))
    this.#stepAtOnce('driven browser close', () => {
      void services.drivenBrowser.close()
    })
    this.#stepAtOnce('desktop controller stop', () => {
      void services.desktopController.getComputerUseDispatcher()?.endSession()
    })
    // Whoever comes next must neither see these pages nor get their tabs.
    this.#stepAtOnce('browsers close', () => services.embeddedBrowserManager.closeAllBrowsers())
    // News that still wait for a model would reach the phone of whoever comes next.
    this.#stepAtOnce('subscriptions close', () => services.accountSubscriptions.close())
    this.#stepAtOnce('usage ledger close', () => services.creditTracker.destroy())
    this.#stepAtOnce('memories close', () => services.organisationMemories.close())
    this.#stepAtOnce('chat database close', () => services.chatHistory.closeChatsDb())
    this.#stepAtOnce('channel files close', () => services.channelFileWatcher.closeAll())
    this.#stepAtOnce('deliberations stop', () => services.channelDeliberationEngine.close())
    this.#stepAtOnce('channel database close', () => services.channelDatabase.close())
    services.externalChannelWatcher.stopExternalChannelWatcher()
    services.externalBridgeServer.leaveAccount()
    this.#stepAtOnce('event bus close', () => services.agentEventBuses.closeAgentEventBus())
    this.#stepAtOnce('external context removal', () => services.externalBridgeContext.clearExternalBridgeContext())
    services.connectorSignIns.close()
    services.mcpServerStatuses.leaveAccount()
    this.#stepAtOnce('orb reset', () => services.orbHost.resetOrbHostState())
    services.orbGeneration.endOrders()
    services.pickedPaths.forgetPickedPaths()
    services.documentTexts.forgetTexts()
  }

  #mount(userId: string | null): { ok: true } | { ok: false; error: unknown } {
    const { accounts, log } = this.#dependencies
    try {
      if (userId) log(`${PROFILE_NOTES.mounted} ${accounts.activateProfile(userId).profileId}`)
      else {
        accounts.deactivateProfile()
        log(PROFILE_NOTES.cleared)
      }
      return { ok: true }
    } catch (error) {
      log(`${PROFILE_NOTES.failed}, nobody is signed in: ${errorMessage(error)}`)
      accounts.deactivateProfile()
      return { ok: false, error }
    }
  }

  #resetServices(reason: string) {
    const { accounts, log } = this.#dependencies
    const services = this.#dependencies.services()
    this.#stepAtOnce('delivery store reset', () => services.deliveryStore.resetForCurrentProfile())
    this.#stepAtOnce('department reset', () => services.departmentRegistry.resetForCurrentProfile())
    this.#stepAtOnce('memories open', () => services.organisationMemories.getMemoryServiceForOrg())
    this.#stepAtOnce('read state reset', () => services.chatReadStateStore.reset())
    this.#stepAtOnce('MCP preferences reset', () => services.mcpConnectionPrefs.reset())
    services.healthDaemon.resetForAccountProfile()
    this.#stepAtOnce('likes reset', () => services.likes.resetLikesForAccountProfile())
    this.#stepAtOnce('usage ledger load', () => services.creditTracker.initialize())
    this.#stepAtOnce('provider reset', () => services.providerManager.resetForAccountProfile())
    this.#stepAtOnce('engine reset', () => services.tarvioEngine.resetForAccountProfile())
    this.#stepAtOnce('shown organisation', () => services.shownOrganisation.restore())
    services.spawnPlans.forgetAll()
    this.#stepAtOnce('engine persistence remount', () => {
      services.chatHistory.mount()
      log(
        `[profiles] remounted engine persistence (profile switch: ${reason}) -> ${accounts.getAccountUserDataPath('tarvio')}`,
      )
    })
    const { claudeCodeManager, codexManager, geminiManager } = services
    this.#stepAtOnce('Claude reset', () => claudeCodeManager.resetForAccountProfile())
    this.#stepAtOnce('Codex reset', () => codexManager.resetForAccountProfile())
    this.#stepAtOnce('Gemini reset', () => geminiManager.resetForAccountProfile())
    this.#stepAtOnce('Ollama bridge stop', () => services.ollamaClaudeBridge.stop())
    services.providerStart.forget()
    services.providerStart.initProvidersOnce(`profile switch: ${reason}`)
  }

  async #resumeWork(reason: string) {
    const services = this.#dependencies.services()
    const agentsLoaded = this.#step('agent reload', () => services.agentManager.reloadForCurrentProfile())
    this.#stepAtOnce('subscriptions', () =>
      services.accountSubscriptions.initSubscriptionService(`profile switch: ${reason}`),
    )
    await agentsLoaded
    await backfillChannels({ ...services, ...this.#dependencies })
    this.#step('distill start', () => services.distillSweep.bootDistillSweep())
    this.#step('dream start', () => services.dreamScheduler.startDreamScheduler())
    this.#step('vault start', () => services.vaultRpc.startVaultRpc())
    this.#stepAtOnce('orb folders', () => services.orbHost.ensureOrbDirs())
    this.#stepAtOnce('orb jobs', () => services.orbHost.restoreOrbCronJobs())
    services.broadcastConnectorStates()
    services.externalChannelWatcher.startExternalChannelWatcher()
    // These take their time, and nobody needs to wait for them.
    this.#step('daemon restart', () => services.messagingDaemon.restartDaemonAfterProfileSwitch(reason))
    this.#dependencies.attempt('[custom-mcp] profile hydrate failed', async () => {
      await services.customMcpServers.hydrateCustomMcpServers()
      services.broadcastConnectorStates()
    })
  }

  /** For what has to be over before the next step: what went on by itself would meet the other account's files. */
  #stepAtOnce(name: string, run: () => unknown) {
    return this.#step(name, () => {
      const answer = run()
      if (answer instanceof Promise) {
        this.#dependencies.log(`[profiles] ${name} is asynchronous, so one account's data may reach the other`)
      }
      return answer
    })
  }

  #step(name: string, run: () => unknown) {
    return this.#dependencies.attempt(`[profiles] ${name} failed`, run)
  }
}
