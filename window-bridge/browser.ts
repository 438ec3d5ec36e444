/** What an agent's embedded browser shows, as the data address of a JPEG picture. */
type BrowserFrame = { agentId: string; dataUrl: string }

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

/** What an agent does in its browser, or the main chat, which is called "mcp-agent" here. */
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

export type BrowserRequests = {
  'tarvio:br-get-run': (agentId: string, runId: string) => BrowserRecordingEntry[]
  /** A picture as a data address. */
  'tarvio:br-get-screenshot': (agentId: string, screenshotFile: string) => string | null
  'dori:chrome-extension-status': () => ChromeExtensionStatusReport
  'dori:chrome-reconnect': () => { connected: boolean }
}

export type BrowserPushes = {
  'tarvio:eb-frame-update': [frame: BrowserFrame]
  'tarvio:browser-activity-update': [update: BrowserActivityUpdate]
  'dori:chrome-bridge-status-changed': [change: ChromeBridgeChange]
}
