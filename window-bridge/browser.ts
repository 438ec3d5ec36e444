/** What an agent's embedded browser shows, as the data address of a JPEG picture. */
type BrowserFrame = { agentId: string; dataUrl: string }

export type BrowserTabInfo = {
  /** Counted for each browser from "eb-tab-1". */
  id: string
  title: string
  url: string
  canGoBack: boolean
  canGoForward: boolean
  isLoading: boolean
}

export type BrowserControlMode = 'agent' | 'user'

export type EmbeddedBrowserState = {
  agentId: string
  agentName: string
  tabs: BrowserTabInfo[]
  /** Empty while there is no tab. */
  activeTabId: string
  /** While the user has control, the agent only looks on. */
  controlMode: BrowserControlMode
  /** What a page has just asked or wanted that the picture does not show; empty when there is nothing. */
  notice: string
  /** Whether the browser panel shows this browser. */
  visible: boolean
}

export type InputModifier = 'shift' | 'control' | 'meta' | 'alt'
/** What the user does in the picture of a page, in the page's own pixels. A wheel turned down has a negative `deltaY`. */
export type BrowserInputEvent =
  | {
      type: 'mouseDown' | 'mouseUp' | 'mouseMove'
      x: number
      y: number
      button: 'left' | 'middle' | 'right'
      clickCount: number
    }
  | { type: 'mouseWheel'; x: number; y: number; deltaX: number; deltaY: number; canScroll: true }
  /** A typed character comes as `keyDown`, `char` and `keyUp`. */
  | { type: 'keyDown' | 'keyUp' | 'char'; keyCode: string; modifiers: InputModifier[] }

export type ConfirmationActionType = 'click' | 'type_with_submit' | 'press_enter'

/** An action that cannot be taken back waits for the user. */
export type BrowserConfirmationRequest = {
  agentId: string
  agentName: string
  actionType: ConfirmationActionType
  /** What kind of action it is, such as "purchase". */
  reason: string
  confidence: 'high' | 'medium' | 'low'
  signals: string[]
  /** Stands for the element; never shown. */
  targetFingerprint: string
  targetLabel: string
  pageUrl: string
  pageTitle: string
  /** The user has refused the same a moment ago. */
  cancelled: boolean
}
export type BrowserConfirmationAnswer = Partial<
  Pick<BrowserConfirmationRequest, 'agentId' | 'targetFingerprint' | 'actionType' | 'reason'>
>

/** Of the extension in the user's own browser. */
export type ChromeExtensionStatusReport = {
  connected: boolean
  browserName: string | null
  extensionVersion: string | null
  extensionId: string
  /** Where the user finds it to load it. */
  bundlePath: string
  capabilities: string[]
  workspaceCount: number
}
export type ChromeBridgeChange = { connected: boolean; tabCount: number }

export type BridgeErrorCode =
  'BRIDGE_DISCONNECTED' | 'TIMEOUT' | 'TAB_NOT_FOUND' | 'PERMISSION_DENIED' | 'CAPTURE_FAILED' | 'EXTENSION_SUSPENDED'
/** How the extension's bridge tells a page that it has no answer. */
export type BridgeErrorRecord = { error: string; code: BridgeErrorCode }

/** The main chat is no agent. Its browser goes by this name. */
export const MAIN_CHAT_BROWSER_AGENT_ID = 'mcp-agent'

/** What an agent does in its browser, or the main chat. */
export type BrowserActivityUpdate = {
  agentId: string
  runId: string
  status: 'active' | 'completed'
  actionCount: number
  currentAction: string | null
  currentActionLabel: string | null
  pageTitle: string | null
  pageUrl: string | null
  startedAt: number
  latestAt: number
  latestScreenshotFile: string | null
}

/** An action that an agent has done in its browser. */
export type BrowserRecordingEntry = {
  ts: number
  action: string
  params: Record<string, unknown>
  pageTitle: string
  pageUrl: string
  screenshotFile: string | null
  runId: string
}

/** Actions of an agent that followed each other closely. */
export type BrowserRecordingRun = {
  runId: string
  startedAt: number
  endedAt: number
  actionCount: number
  firstScreenshot: string | null
}

type BrowserStateReply = EmbeddedBrowserState | null

export type BrowserRequests = {
  'tarvio:eb-create': (agentId: string, agentName: string) => void
  'tarvio:eb-destroy': (agentId: string) => void
  'tarvio:eb-show': (agentId: string) => void
  'tarvio:eb-hide': () => void
  'tarvio:eb-get-state': (agentId: string) => BrowserStateReply
  'tarvio:eb-set-control': (agentId: string, mode: BrowserControlMode) => void
  'tarvio:eb-navigate-url': (agentId: string, url: string) => BrowserStateReply
  'tarvio:eb-go-back': (agentId: string) => BrowserStateReply
  'tarvio:eb-go-forward': (agentId: string) => BrowserStateReply
  'tarvio:eb-do-reload': (agentId: string) => BrowserStateReply
  /** Without an address it opens the start page. */
  'tarvio:eb-new-tab': (agentId: string, url?: string | null) => BrowserStateReply
  'tarvio:eb-switch-tab': (agentId: string, tabId: string) => BrowserStateReply
  'tarvio:eb-close-tab': (agentId: string, tabId: string) => BrowserStateReply
  'tarvio:eb-reorder-tabs': (agentId: string, tabIds: string[]) => BrowserStateReply
  /** Pictures are data addresses of JPEGs. */
  'tarvio:eb-thumbnail': (agentId: string) => string | null
  'tarvio:eb-get-frame': (agentId: string, width?: number | null) => string | null
  'tarvio:eb-subscribe-frames': (agentId: string) => { ok: boolean }
  'tarvio:eb-unsubscribe-frames': (agentId: string) => { ok: boolean }
  'tarvio:eb-send-input': (agentId: string, event: BrowserInputEvent) => { ok: boolean }
  'browser:issue-confirmation-token': (answer: BrowserConfirmationAnswer) => { ok: true; token: object }
  'browser:cancel-confirmation': (answer: BrowserConfirmationAnswer) => { ok: true }
  /** The latest first. */
  'tarvio:br-list-runs': (agentId: string) => BrowserRecordingRun[]
  'tarvio:br-get-run': (agentId: string, runId: string) => BrowserRecordingEntry[]
  /** A picture as a data address. */
  'tarvio:br-get-screenshot': (agentId: string, screenshotFile: string) => string | null
  'dori:chrome-extension-status': () => ChromeExtensionStatusReport
  'dori:chrome-reconnect': () => { connected: boolean }
}

export type BrowserPushes = {
  'tarvio:eb-state-changed': [state: EmbeddedBrowserState]
  'browser:confirmation-required': [request: BrowserConfirmationRequest]
  'tarvio:eb-frame-update': [frame: BrowserFrame]
  'tarvio:browser-activity-update': [update: BrowserActivityUpdate]
  'dori:chrome-bridge-status-changed': [change: ChromeBridgeChange]
}
