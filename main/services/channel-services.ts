/** Where the user and the agents talk, and what reaches Tarvio from outside channels. */
import type { PushToPages } from '../../window-bridge/messages.ts'
import { type ExternalChannels, ExternalChannelWatcher } from '../app/external-channel-watcher.ts'
import type { Frame } from '../app/frame.ts'
import { notBuiltYet } from '../not-built-yet.ts'
import type { AgentManager } from './agent-services.ts'

export interface ChannelSeeder {
  runBackfillIfNeeded(): Promise<{ ran: boolean; orgsSeeded: number; divisionsSeeded: number; agentsJoined: number }>
}

/** Each of them opens the file of the mounted account again at its next use. */
export interface ChannelDatabases {
  closeChannelStore(): void
  closeChannelFiles(): void
  closeAgentActiveTaskStore(): void
  closeAgentEventBus(): void
}

export interface ChatReadStateStore {
  onChange(run: (state: unknown) => void): void
  reset(): void
}

export interface ChannelAgentNames {
  setChannelAgentNameResolver(resolver: { getNameById(agentId: string): string | null }): void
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
  const { accounts, attempt } = frame
  const chatReadStateStore = notBuiltYet<ChatReadStateStore>('chatReadStateStore')
  const channelAgentNames = notBuiltYet<ChannelAgentNames>('channelAgentNames')
  const externalChannels = notBuiltYet<ExternalChannels>('externalChannels')
  const externalChannelWatcher = new ExternalChannelWatcher({
    externalChannels,
    locateDatabase: () => accounts.getAccountUserDataPath('external-channels.sqlite'),
    hasMainWindow,
    onChange: () => pushToOverlay('external-channel-updated'),
    attempt,
  })

  const wire = (step: () => void) => void attempt('[channels] not wired', step)
  wire(() => chatReadStateStore.onChange((state) => pushToOverlay('chat:read-state-changed', state)))
  wire(() =>
    channelAgentNames.setChannelAgentNameResolver({
      getNameById: (agentId) => agentManager.getAgentConfig(agentId)?.name ?? null,
    }),
  )

  return {
    chatReadStateStore,
    channelAgentNames,
    channelDeliberationEngine: notBuiltYet<object>('channelDeliberationEngine'),
    channelSeeder: notBuiltYet<ChannelSeeder>('channelSeeder'),
    channelDatabases: notBuiltYet<ChannelDatabases>('channelDatabases'),
    channelFileWatcher: notBuiltYet<ChannelFileWatcher>('channelFileWatcher'),
    externalChannels,
    externalChannelWatcher,
  }
}
