/** Where the user and the agents talk, and what reaches Tarvio from outside channels. */
import type { ChannelMessage, DeliberationSession } from '../../window-bridge/channels.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import { type ExternalChannels, ExternalChannelWatcher } from '../app/external-channel-watcher.ts'
import type { Frame } from '../app/frame.ts'
import {
  AgentActiveTaskStore,
  AgentEventBuses,
  ChannelStore,
  createChannelTables,
  DeliberationStore,
} from '../channels/index.ts'
import { DatabaseFile } from '../database-file.ts'
import { isBuilt, notBuiltYet } from '../not-built-yet.ts'
import type { AgentManager } from './agent-services.ts'

export interface ChannelSeeder {
  runBackfillIfNeeded(): Promise<{ ran: boolean; orgsSeeded: number; divisionsSeeded: number; agentsJoined: number }>
}

/** Hands a stored message on to the agents and to the deliberation of its channel, before it returns. */
export interface ChannelDispatch {
  dispatchChannelMessage(message: ChannelMessage): void
}

/** What the user does to a deliberation in the pages. */
export interface ChannelDeliberationEngine {
  pauseSession(sessionId: string, reason: string): DeliberationSession
  resumeSession(sessionId: string, reason: string): DeliberationSession
  closeSession(sessionId: string): DeliberationSession
}

export interface ChatReadStateStore {
  onChange(run: (state: unknown) => void): void
  reset(): void
}

export interface ChannelFileWatcher {
  closeAll(): void
}

type Dependencies = {
  frame: Frame
  agentManager: AgentManager
  hasMainWindow: () => boolean
  pushToOverlay: PushToPages
}

export function createChannelServices({ frame, agentManager, hasMainWindow, pushToOverlay }: Dependencies) {
  const { accounts, attempt, logMain: log } = frame
  const now = Date.now
  // Until the agents are built, there are none.
  const getAgentConfig = (agentId: string) => (isBuilt(agentManager) ? agentManager.getAgentConfig(agentId) : undefined)

  /** One connection for all that stands in the file: a second one would wait for the transaction of the first. */
  const channelDatabase = new DatabaseFile({
    locate: () => accounts.getAccountUserDataPath('tarvio-channels.db'),
    createTables: createChannelTables,
    log,
  })
  const channelStore = new ChannelStore({
    file: channelDatabase,
    onMembershipChanged: (agentId, channelId, change) =>
      void attempt('[channel-observer] membership not told', () =>
        agentManager.getRuntime(agentId)?.onChannelMembershipChanged(channelId, change),
      ),
    now,
  })
  const deliberationStore = new DeliberationStore({ file: channelDatabase, now })
  const agentActiveTaskStore = new AgentActiveTaskStore({ file: channelDatabase, now })
  const agentEventBuses = new AgentEventBuses({
    locateFile: () => accounts.getAccountUserDataPath('tarvio-events.db'),
    now,
    log,
  })

  const chatReadStateStore = notBuiltYet<ChatReadStateStore>('chatReadStateStore')
  const externalChannels = notBuiltYet<ExternalChannels>('externalChannels')
  const externalChannelWatcher = new ExternalChannelWatcher({
    externalChannels,
    locateDatabase: () => accounts.getAccountUserDataPath('external-channels.sqlite'),
    hasMainWindow,
    onChange: () => pushToOverlay('external-channel-updated'),
    attempt,
  })

  return {
    getAgentConfig,
    channelDatabase,
    channelStore,
    deliberationStore,
    agentActiveTaskStore,
    agentEventBuses,
    chatReadStateStore,
    channelDispatch: notBuiltYet<ChannelDispatch>('channelDispatch'),
    channelDeliberationEngine: notBuiltYet<ChannelDeliberationEngine>('channelDeliberationEngine'),
    channelSeeder: notBuiltYet<ChannelSeeder>('channelSeeder'),
    channelFileWatcher: notBuiltYet<ChannelFileWatcher>('channelFileWatcher'),
    externalChannels,
    externalChannelWatcher,
  }
}
