/** The services that Tarvio connects by itself, in the order in which every list shows them. */
import type { ConnectorState } from './connectors.ts'

export type ConnectorProvider = 'google' | 'slack' | 'notion' | 'github' | 'linear' | 'figma'

export type ConnectorDefinition = {
  id: string
  name: string
  provider: ConnectorProvider
  description: string
  /** Asked for when the user connects the service. */
  scopes: readonly string[]
  /** What Pipedream calls the same service. */
  pipedreamSlug: string
  /** An MCP server that offers the service's tools to whoever holds the user's access token. */
  mcpServerUrl?: string
  mcpTransport?: 'streamable-http' | 'sse'
}

export const CONNECTOR_CATALOG: readonly ConnectorDefinition[] = [
  {
    id: 'gmail',
    name: 'Gmail',
    provider: 'google',
    description: 'Read and send emails',
    scopes: googleScopes('gmail.readonly', 'gmail.send'),
    pipedreamSlug: 'gmail',
  },
  {
    id: 'calendar',
    name: 'Calendar',
    provider: 'google',
    description: 'View and create events',
    scopes: googleScopes('calendar'),
    pipedreamSlug: 'google_calendar',
  },
  {
    id: 'drive',
    name: 'Drive',
    provider: 'google',
    description: 'Search and read files',
    scopes: googleScopes('drive.readonly'),
    pipedreamSlug: 'google_drive',
  },
  {
    id: 'classroom',
    name: 'Classroom',
    provider: 'google',
    description: 'Access courses and assignments',
    scopes: googleScopes('classroom.courses.readonly', 'classroom.coursework.me'),
    pipedreamSlug: 'google_classroom',
  },
  {
    id: 'gdocs',
    name: 'Google Docs',
    provider: 'google',
    description: 'Read and edit documents',
    scopes: googleScopes('documents.readonly'),
    pipedreamSlug: 'google_docs',
  },
  {
    id: 'gsheets',
    name: 'Google Sheets',
    provider: 'google',
    description: 'Read and edit spreadsheets',
    scopes: googleScopes('spreadsheets.readonly'),
    pipedreamSlug: 'google_sheets',
  },
  {
    id: 'gslides',
    name: 'Google Slides',
    provider: 'google',
    description: 'Read and edit presentations',
    scopes: googleScopes('presentations.readonly'),
    pipedreamSlug: 'google_slides',
  },
  {
    id: 'slack',
    name: 'Slack',
    provider: 'slack',
    description: 'Read and send messages',
    scopes: ['channels:read', 'chat:write', 'users:read', 'channels:history'],
    pipedreamSlug: 'slack',
  },
  {
    id: 'notion',
    name: 'Notion',
    provider: 'notion',
    description: 'Access pages and databases',
    scopes: [],
    pipedreamSlug: 'notion',
  },
  {
    id: 'github',
    name: 'GitHub',
    provider: 'github',
    description: 'Access repos and issues',
    scopes: ['repo', 'read:user'],
    pipedreamSlug: 'github',
  },
  {
    id: 'linear',
    name: 'Linear',
    provider: 'linear',
    description: 'Track issues and projects',
    scopes: ['read', 'write'],
    pipedreamSlug: 'linear_app',
  },
  {
    id: 'figma',
    name: 'Figma',
    provider: 'figma',
    description: 'Access design files',
    scopes: ['files:read'],
    pipedreamSlug: 'figma',
  },
]

/** For a model, behind the name of a service that the user has connected. */
export function accessNote(health: ConnectorState['health']): string {
  const remedy = 'the user has to reconnect it in the Connectors panel'
  if (health === 'dead') return ` (takes the access no more; ${remedy})`
  return health === 'stale' ? ` (cannot be used at the moment; if that lasts, ${remedy})` : ''
}

export function findConnector(id: string): ConnectorDefinition | undefined {
  return CONNECTOR_CATALOG.find((connector) => connector.id === id)
}

/** Under which id the pages keep an app that Pipedream connects: that of the service it is, or one of its own. */
export function connectorIdOfApp(slug: string): string {
  const isSlack = slug === 'slack_v2' // the newer of its two names
  return CONNECTOR_CATALOG.find(({ pipedreamSlug }) => pipedreamSlug === (isSlack ? 'slack' : slug))?.id ?? `pd:${slug}`
}

/** "pd:youtube_analytics" reads "Youtube Analytics". */
export function prettifyLabel(connectorId: string): string {
  const words = connectorId.replace(/^pd:/, '').replace(/[_-]+/g, ' ')
  return words.replace(/(?<!\S)\S/g, (first) => first.toUpperCase())
}

function googleScopes(...names: string[]): string[] {
  return names.map((name) => `https://www.googleapis.com/auth/${name}`)
}
