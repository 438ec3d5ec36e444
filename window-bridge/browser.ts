/** What an agent's embedded browser shows, as the data address of a JPEG picture. */
type BrowserFrame = { agentId: string; dataUrl: string }

/** Of the extension in the user's own browser. */
export type ChromeBridgeStatus = {
  connected: boolean
  browserName: string | null
  extensionVersion: string | null
  workspaceCount: number
  capabilities: string[]
}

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
  'dori:chrome-extension-status': () => ChromeBridgeStatus
}

export type BrowserPushes = {
  'tarvio:eb-frame-update': [frame: BrowserFrame]
  'tarvio:browser-activity-update': [update: BrowserActivityUpdate]
  'dori:chrome-bridge-status-changed': [status: ChromeBridgeStatus]
}
