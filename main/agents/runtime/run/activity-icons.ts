/** Labels of what an agent has touched in a run: a connected app, the web, or a tool of the app. */
import type { ActivityIcon } from '../../../../window-bridge/agent-activity.ts'
import type { NormalizedEvent } from '../../../../window-bridge/chat.ts'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'

export type { ActivityIcon }

const CONNECTOR_TOOLS = ['connector_api', 'pipedream_api']
const WEB_TOOLS = ['network_fetch', 'browse_web', 'control_browser']
/**
 * Ids that are not listed here stay as they are, apart from trimming and lower case.
 */
const CONNECTOR_IDS: Record<string, string> = {
  google_calendar: 'calendar',
  google_drive: 'drive',
  google_docs: 'gdocs',
  google_sheets: 'gsheets',
  google_slides: 'gslides',
  google_classroom: 'classroom',
}

/**
 * A blank name gives no icon. A connector tool whose parameters name no connector falls through
 * and is shown as 'code' under its own name.
 */
export function iconsForTool(toolName: string, params?: unknown): ActivityIcon[] {
  const name = toolName.trim()
  if (!name) return []
  const connectorId = CONNECTOR_TOOLS.includes(name) && findConnector(params)
  if (connectorId) {
    // The prefix is dropped from the label only. The key keeps it, so `pd:drive` and `drive`
    // remain two icons.
    const label = toWords(connectorId.replace(/^pd:/, ''))
    return [{ key: `connector:${connectorId}`, label, kind: 'connector', connectorId }]
  }
  const kind = WEB_TOOLS.includes(name) ? 'web' : 'code'
  return [{ key: `${kind}:${name}`, label: toWords(name), kind }]
}

/** The first one of each key stays. */
export function mergeActivityIcons(...lists: ActivityIcon[][]): ActivityIcon[] {
  const icons = new Map<string, ActivityIcon>()
  for (const icon of lists.flat()) if (!icons.has(icon.key)) icons.set(icon.key, icon)
  return [...icons.values()]
}

/** Of a coding CLI's run. */
export function iconsForCliEvents(events: NormalizedEvent[]): ActivityIcon[] {
  // Only the tool's name is passed on, so a connector tool shows up as 'code' here.
  return mergeActivityIcons(
    ...events.flatMap((event) => (event.type === 'tool_call' ? [iconsForTool(event.toolName)] : [])),
  )
}

function findConnector(params: unknown): string {
  // `connector` wins over `app`. An app is marked with `pd:` unless it has that already: `{ app:
  // 'Google_Drive' }` becomes `drive`, then `pd:drive`.
  const { connector, app } = isRecord(params) ? params : {}
  const id = normalizeConnector(connector)
  if (id) return id
  const appId = normalizeConnector(app)
  return appId && !appId.startsWith('pd:') ? `pd:${appId}` : appId
}

function normalizeConnector(value: unknown): string {
  const id = isText(value) ? value.trim().toLowerCase() : ''
  // `hasOwn` keeps an id such as `constructor` from finding what each object inherits.
  return Object.hasOwn(CONNECTOR_IDS, id) ? CONNECTOR_IDS[id]! : id
}

function toWords(id: string): string {
  return id.replace(/[_-]+/g, ' ')
}
