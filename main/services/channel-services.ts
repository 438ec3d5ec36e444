/** Where the user and the agents talk, and what reaches Tarvio from outside channels. */
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import { reportRules } from '../agents/report-rules.ts'
import { ExternalChannelWatcher } from '../app/external-channel-watcher.ts'
import type { Frame } from '../app/frame.ts'
import {
  AgentActiveTaskStore,
  AgentEventBuses,
  answerAgentEventRequests,
  answerChannelFileRequests,
  answerChannelRequests,
  answerReadStateRequests,
  ChannelFileBridge,
  ChannelFileStore,
  ChannelFileWatcher,
  ChannelFolders,
  ChannelSeeder,
  ChannelStore,
  ChatReadStateStore,
  type CliOutputParsers,
  createChannelDatabase,
  DeliberationStore,
  ExternalChannels,
  type OneShotCliRunner,
} from '../channels/index.ts'
import type { TarvioEngine } from '../engine/index.ts'
import { createAgentsInChannels } from './agents-in-channels.ts'
import type { ModelServices } from './model-services.ts'
import type { ServedPages } from './served-pages.ts'

type Dependencies = {
  frame: Frame
  agentManager: AgentManager
  localCliRunner: OneShotCliRunner
  cliOutputParsers: CliOutputParsers
  models: ModelServices
  hasMainWindow: () => boolean
  pushToOverlay: PushToPages
  getActiveOrgId: () => string | null
  broadcastToWindows: PushToPages
}

export type ChannelServices = ReturnType<typeof createChannelServices>

export function createChannelServices(dependencies: Dependencies) {
  const { frame, agentManager, hasMainWindow, pushToOverlay, broadcastToWindows } = dependencies
  const { accounts, attempt, logMain: log } = frame
  const now = Date.now
  const getAgentConfig = (agentId: string) => agentManager.getAgentConfig(agentId)

  const channelDatabase = createChannelDatabase({
    locate: () => accounts.getAccountUserDataPath('tarvio-channels.db'),
    log,
  })
  const channelFolders = new ChannelFolders({
    locateRoot: () => accounts.getAccountUserDataPath('channel-files'),
    log,
  })
  const channelStore = new ChannelStore({
    file: channelDatabase,
    onMembershipChanged: (agentId, channelId, change) =>
      void attempt('[channel-observer] membership not told', () =>
        agentManager.getRuntime(agentId)?.onChannelMembershipChanged(channelId, change),
      ),
    onChannelCreated: (channel) => broadcastToWindows('channel:created', channel),
    onChannelUpdated: (channel) => broadcastToWindows('channel:updated', channel),
    onChannelDeleted(channelId) {
      void channelFolders.removeFolder(channelId)
      broadcastToWindows('channel:deleted', { channelId })
    },
    getPublicRules: (agentId, userTexts) => reportRules(getAgentConfig(agentId), ...userTexts),
    now,
  })
  const deliberationStore = new DeliberationStore({ file: channelDatabase, now })
  const agentActiveTaskStore = new AgentActiveTaskStore({ file: channelDatabase, now })
  const agentEventBuses = new AgentEventBuses({
    locateFile: () => accounts.getAccountUserDataPath('tarvio-events.db'),
    now,
    log,
  })

  const channelFileStore = new ChannelFileStore({ file: channelDatabase, now })
  const channelFileWatcher = new ChannelFileWatcher({ now, log })
  const channelFileBridge = new ChannelFileBridge({
    channelStore,
    channelFileStore,
    channelFileWatcher,
    channelFolders,
    broadcastToWindows,
    now,
  })

  const chatReadStateStore = new ChatReadStateStore({
    locateFile: () => accounts.getAccountUserDataPath('chat-read-state.json'),
    findLastMessageTime: (id) => channelStore.listMessages(id, { limit: 1, newestFirst: true })[0]?.createdAt,
    onChange: (state) => pushToOverlay('chat:read-state-changed', state),
    now,
    log,
  })
  const externalChannels = new ExternalChannels({
    locateFile: () => accounts.getAccountUserDataPath('external-channels.sqlite'),
    now,
    log,
  })
  const externalChannelWatcher = new ExternalChannelWatcher({
    externalChannels,
    hasMainWindow,
    onChange: () => pushToOverlay('external-channel-updated'),
    attempt,
  })

  const channelSeeder = new ChannelSeeder({
    channelStore,
    locateChart: () => accounts.getAccountTarvioPath(),
    preferences: dependencies.models.preferences,
  })
  const agentsInChannels = createAgentsInChannels({
    ...dependencies,
    channelStore,
    deliberationStore,
    agentActiveTaskStore,
    agentEventBuses,
    channelFileBridge,
    getAgentConfig,
    environment: process.env,
    now,
    log,
  })

  return {
    getAgentConfig,
    channelDatabase,
    channelStore,
    deliberationStore,
    agentActiveTaskStore,
    agentEventBuses,
    channelFileStore,
    channelFileWatcher,
    channelFileBridge,
    chatReadStateStore,
    channelSeeder,
    ...agentsInChannels,
    externalChannels,
    externalChannelWatcher,
  }
}

export function serveChannelPages(services: ServedPages & ChannelServices & { tarvioEngine: TarvioEngine }): void {
  const { frame, pageCalls, tarvioEngine } = services
  answerChannelRequests(pageCalls.answer, {
    ...services,
    getActiveOrgIdHint: () => tarvioEngine.getActiveOrgIdHint(),
    logMain: frame.logMain,
  })
  answerChannelFileRequests(pageCalls, services)
  answerReadStateRequests(pageCalls.answer, services.chatReadStateStore)
  answerAgentEventRequests(pageCalls.answer, services.agentEventBuses)
}
