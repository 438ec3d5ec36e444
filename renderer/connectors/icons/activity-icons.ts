/** Which services a piece of work had to do with, as small icons beside it. */
import type { ActivityIcon } from '../../../window-bridge/agent-activity.ts'
import { prettifyLabel } from '../../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../../window-bridge/connectors.ts'
import { getConnectorIcon, type IconMap, type Pictures } from './icon-cache.ts'
import { withoutSignIn } from './icon-keys.ts'

/** Stored deliveries may have kinds that this version doesn't know. */
export type ShownIcon = Omit<ActivityIcon, 'kind'> & { kind: string }

const MAX_AGENT_ICONS = 6

/** Whole words that imply a service, in the order in which their icons stand. */
const CONNECTOR_HINTS: readonly (readonly [pattern: RegExp, connectorId: string])[] = [
  [/\bgmail\b/i, 'gmail'],
  [/\bcalendar\b/i, 'calendar'],
  [/\bdrive\b/i, 'drive'],
  [/\bclassroom\b/i, 'classroom'],
  [/\bgithub\b/i, 'github'],
  [/\bslack\b/i, 'slack'],
  [/\bnotion\b/i, 'notion'],
  [/\bfigma\b/i, 'figma'],
  [/\blinear\b/i, 'linear'],
  [/\b(google\s+ads|adwords|ads\s+commander)\b/i, 'google_ads'],
  [/\b(google\s+analytics|analytics\s+manager)\b/i, 'google_analytics'],
  [/\btelegram\b/i, 'pd:telegram'],
  [/\b(highlevel|go\s*high\s*level)\b/i, 'pd:highlevel'],
  [/\byoutube\b/i, 'pd:youtube_analytics'],
]
const LEADS_TO_WEB = /\bhttps?:\/\/|\]\(https?:\/\/|\bsource:/i

/** Each key once, where it came first. */
export function mergeIcons(...lists: (readonly ShownIcon[] | undefined)[]): ShownIcon[] {
  const byKey = new Map<string, ShownIcon>()
  for (const icon of lists.flatMap((list) => list ?? [])) {
    if (icon.key && !byKey.has(icon.key)) byKey.set(icon.key, icon)
  }
  return [...byKey.values()]
}

export function inferIconsFromText(text: string): ShownIcon[] {
  const ids = CONNECTOR_HINTS.filter(([pattern]) => pattern.test(text)).map(([, connectorId]) => connectorId)
  const web: ShownIcon[] = LEADS_TO_WEB.test(text) ? [{ key: 'web:content', kind: 'web', label: 'Web' }] : []
  return [...ids.map(iconOf), ...web]
}

type Agent = { name: string; role?: string | undefined; goal?: string | undefined; connectors?: readonly string[] }

/** The services that an agent was given; without any, those that its description names. */
export function getFallbackAgentConnectorIds(agent: Agent | null | undefined): string[] {
  if (!agent) return []
  const given = (agent.connectors ?? []).map((id) => id.trim()).filter(Boolean)
  if (given.length) return given
  const icons = mergeIcons(...[agent.name, agent.role, agent.goal].map((text) => inferIconsFromText(text ?? '')))
  return icons.flatMap(({ connectorId }) => connectorId ?? [])
}

type Delivery = { activityIcons?: readonly ShownIcon[]; title?: string; body?: string; content?: string }

export function getDeliveryActivityIcons(delivery: Delivery, agentConnectorIds: readonly string[]): ShownIcon[] {
  const { activityIcons, title, body, content } = delivery
  const texts = [title, body, content].filter(Boolean).join('\n')
  const ofAgent = agentConnectorIds.slice(0, MAX_AGENT_ICONS).map(iconOf)
  return mergeIcons(activityIcons, inferIconsFromText(texts), ofAgent)
}

type KnownPictures = { connectors: readonly ConnectorState[]; builtIn: Pictures; icons: IconMap }

/** Where the picture of a service may lie, under each way of writing its id. */
export function picturesOfConnector(connectorId: string, { connectors, builtIn, icons }: KnownPictures) {
  const bare = connectorId.replace(/^pd:/, '')
  const plain = withoutSignIn(bare.toLowerCase()).replace(/_v\d+$/, '')
  const ids = new Set([connectorId, bare, plain, `pd:${bare}`, `pd:${plain}`])
  return [...ids].flatMap((id) => [
    connectors.find((connector) => connector.id === id)?.iconUrl,
    builtIn[id],
    getConnectorIcon(id, icons),
  ])
}

function iconOf(connectorId: string): ShownIcon {
  return { key: `connector:${connectorId}`, kind: 'connector', label: prettifyLabel(connectorId), connectorId }
}
