/** The browsers that agents drive. */
import { join } from 'node:path'
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import { mayBrowse } from '../agents/runtime/browser/own-files.ts'
import type { Frame } from '../app/frame.ts'
import { answerBrowserRequests } from '../browser/embedded/browser-requests.ts'
import { EmbeddedBrowserManager } from '../browser/embedded/embedded-browser-manager.ts'
import type { createMemoryServices } from './memory-services.ts'
import type { ModelServices } from './model-services.ts'
import type { ServedPages } from './served-pages.ts'

type Dependencies = Pick<ReturnType<typeof createMemoryServices>, 'organisationMemories'> & {
  frame: Frame
  models: ModelServices
  agentManager: AgentManager
  isCliAtWork: (chatTabId: string) => boolean
  broadcastToWindows: PushToPages
  sendToMainWindow: PushToPages
}

export function createBrowserServices({ frame, models, agentManager, ...dependencies }: Dependencies) {
  const { shell, accounts } = frame
  const log = (message: string) => frame.log('embedded-browser', message)
  const embeddedBrowserManager = new EmbeddedBrowserManager({
    ...dependencies,
    providerManager: models.providerManager,
    completionTransport: models.completionTransport,
    browsers: shell.browsers,
    clipboard: {
      read: () => shell.system.readClipboard(),
      write: (text) => shell.system.writeClipboard(text),
    },
    locateAgents: () => join(accounts.getAccountTarvioRoot(), 'agents'),
    deviceFolder: accounts.getTarvioHome(),
    getAgentConfig: (agentId) => agentManager.getAgentConfig(agentId),
    mayShowFile: (agentId, url) => {
      const agent = agentManager.agents.get(agentId)
      return !agent || mayBrowse(url, agent, log) // the main chat is none
    },
    now: Date.now,
    log,
  })
  return { embeddedBrowserManager }
}

export function serveBrowserPages({
  pageCalls,
  embeddedBrowserManager,
}: ServedPages & ReturnType<typeof createBrowserServices>): void {
  answerBrowserRequests(pageCalls, embeddedBrowserManager)
}
