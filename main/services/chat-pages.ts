/** What the chat's pages ask of the main process, beyond what each service answers for itself. */
import { homedir } from 'node:os'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import type { ServerMode } from '../agents/manager/wake-schedule/server-mode.ts'
import type { AccountRecord } from '../app/accounts/tarvio-account.ts'
import { answerDesktopRequests } from '../app/desktop-requests.ts'
import { answerWindowRequests } from '../app/other-windows.ts'
import { answerOverlayRequests } from '../app/overlay/overlay-requests.ts'
import type { ScreenCaptures } from '../app/overlay/screen-captures.ts'
import { WindowDrag } from '../app/overlay/window-drag.ts'
import { answerRuntimeInfo } from '../app/runtime-info.ts'
import { TabWork } from '../app/tab-work.ts'
import { answerAttachmentRequests } from '../attachments/attachment-requests.ts'
import type { DocumentTexts } from '../attachments/document-texts.ts'
import { PastedImages } from '../attachments/pasted-images.ts'
import type { ClaudeCodeManager } from '../cli/chat/claude-code-manager.ts'
import type { OllamaClaudeBridge } from '../cli/chat/ollama-claude-bridge.ts'
import type { WindowTexts } from '../cli/window-texts/window-texts.ts'
import type { UserDesktop } from '../computer-use/desktop/user-desktop.ts'
import type { DesktopController } from '../computer-use/dispatcher/desktop-controller.ts'
import type { DesktopSafety } from '../computer-use/safety/desktop-safety.ts'
import type { CuaTraceStore } from '../computer-use/traces/trace-store.ts'
import type { ConnectedApps, ConnectorManager, ConnectorsService } from '../connectors/index.ts'
import { answerChatHistoryRequests, answerChatRequests, type ChatHistory, type TarvioEngine } from '../engine/index.ts'
import type { OrbGeneration } from '../extensions/orbs/orb-generation.ts'
import type { MediaServices } from '../media/media-services.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import type { InterruptibleCliSessions } from './cli-services.ts'
import type { ServedPages } from './served-pages.ts'

type ChatPages = ServedPages & {
  screenCaptures: ScreenCaptures
  documentTexts: DocumentTexts
  programs: LocalPrograms
  tarvioEngine: TarvioEngine
  chatHistory: ChatHistory
  accountRecord: AccountRecord
  connectedApps: ConnectedApps
  connectorManager: ConnectorManager
  connectorsService: ConnectorsService
  desktop: UserDesktop
  desktopSafety: DesktopSafety
  desktopController: DesktopController
  windowTexts: WindowTexts
  traceStore: CuaTraceStore
  media: MediaServices
  claudeCodeManager: ClaudeCodeManager
  ollamaClaudeBridge: OllamaClaudeBridge
  codexManager: InterruptibleCliSessions
  geminiManager: InterruptibleCliSessions
  serverMode: ServerMode
  agentManager: AgentManager
  orbGeneration: OrbGeneration
}

export function serveChatPages(services: ChatPages): void {
  const { frame, pageCalls, overlay, connectedApps, connectorManager } = services
  const { log, logMain, attempt } = frame
  const { app, system, windows, screen } = frame.shell
  const dependencies = { ...services, pushToOverlay: services.sendToMainWindow }
  const { answer } = pageCalls
  const device = { homeFolder: homedir(), environment: process.env }

  answerChatRequests(pageCalls, {
    ...dependencies,
    tabWork: new TabWork({ ...dependencies, attempt }),
    connectedApps: {
      refreshConnectedApps: () => connectedApps.refresh(),
      getConnectedApps: () => connectorManager.getConnectedContexts(),
    },
    logMain,
  })
  answerRuntimeInfo(pageCalls.answerWindow, { ...dependencies, ...device, appVersion: app.version, logMain })
  answerAttachmentRequests(answer, {
    ...dependencies,
    ...device,
    locateAgentsFolder: () => frame.accounts.getAccountTarvioPath('agents'),
    system,
    windows,
    pastedImages: new PastedImages(Date.now),
    log,
  })
  answerWindowRequests(answer, dependencies)
  answerOverlayRequests(pageCalls, { overlay, drag: new WindowDrag(screen), screen })
  answerChatHistoryRequests(answer, { ...services, logMain })
  answerDesktopRequests(answer, { ...dependencies, ...device, app, system, logMain })
}
