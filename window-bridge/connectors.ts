/** Services that the user connected, as the pages see them. */

/** The tokens stay in the main process, so both are null here. */
export type ConnectorState = {
  id: string
  connected: boolean
  accessToken: string | null
  refreshToken: string | null
  connectedAt: number | null
  tokenExpiresAt: number | null
  userEmail?: string
  displayName?: string
  iconUrl?: string | null
  health?: 'healthy' | 'stale' | 'dead' | 'unknown'
  healthError?: string
  mcpState?: 'connecting' | 'authenticating' | 'connected' | 'error' | 'disconnected'
  mcpToolCount?: number
}

export type ConnectorOAuthResult = { success: true; connector: ConnectorState } | { success: false; error: string }

/** An app that Pipedream can connect. */
export type PipedreamApp = {
  name_slug: string
  name: string
  /** A web address. */
  img_src?: string
}

/** An app that the user has connected through Pipedream. */
export type PipedreamAccount = {
  id: string
  app_slug: string
  /** False when the user has to sign in to the app again. */
  healthy?: boolean | undefined
}

/** The last two are empty when the worker gave none. */
export type PipedreamConnectToken = { token: string; expires_at: string; connect_link_url: string }

export type ConnectorRequests = {
  'tarvio:get-connector-states': () => ConnectorState[]
  /** True when the sign-in has started; how it ended is pushed. */
  'tarvio:open-connector-oauth': (connectorId: string) => boolean
  'tarvio:disconnect-connector': (connectorId: string) => ConnectorState

  /** True until the cloud worker has said otherwise. */
  'pipedream:configured': () => boolean
  /** Opens the door for the browser to connect an account; null when there is none. */
  'pipedream:connect-token': () => PipedreamConnectToken | null
  'pipedream:list-apps': () => PipedreamApp[]
  /** Many more, which takes a while. */
  'pipedream:list-apps-extended': () => PipedreamApp[]
  /** null when it can't be told now. */
  'pipedream:list-connected': () => PipedreamAccount[] | null
  'pipedream:disconnect': (accountId: string) => boolean
}

export type ConnectorPushes = {
  'tarvio:connector-states-changed': [connectors: ConnectorState[]]
  'tarvio:connector-oauth-result': [connectorId: string, result: ConnectorOAuthResult]
}
