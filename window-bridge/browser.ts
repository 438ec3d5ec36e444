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

export type BrowserRequests = {
  'dori:chrome-extension-status': () => ChromeBridgeStatus
}

export type BrowserPushes = {
  'tarvio:eb-frame-update': [frame: BrowserFrame]
  'dori:chrome-bridge-status-changed': [status: ChromeBridgeStatus]
}
