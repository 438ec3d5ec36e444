/** What the dashboard and the office scene tell each other. The scene is a page of its own, from another program. */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { isRecord, isText, listOf } from '../../../window-bridge/shapes.ts'
import { isRunning } from '../../agents/agent-health.ts'
import { cutText } from '../../cut-text.ts'
import { stripMd } from '../../deliveries/plain-text.ts'
import type { EditorInventory, EditorSelection } from '../../state/editor-store.ts'

/** Also named in `renderer/index.html`, which allows frames from nowhere else. */
export const ROOMLET_BASE = 'http://127.0.0.1:4321'
export const DEFAULT_WORLD = 'cozy-startup'

const MAX_TASK_LENGTH = 80
const EDITOR_TABS = ['props', 'world', 'citizens', 'behavior'] as const

export type ScenePage = { querySelector(selector: string): unknown }
type SceneFrame = { contentWindow: { postMessage(message: object, targetOrigin: string): void } | null }

/** For those who don't have its frame at hand. Does nothing while the office is not open. */
export function tellScene(page: ScenePage, message: object): void {
  const frame = page.querySelector('iframe[title="Roomlet"]') as SceneFrame | null
  frame?.contentWindow?.postMessage(message, '*')
}

export function sceneAddress(worldId: string): string {
  return `${ROOMLET_BASE}/?${new URLSearchParams({ embed: 'true', world: worldId })}`
}

export function agentsMessage(agents: AgentStatusRow[], getAgentSprite: (agentId: string) => string) {
  return {
    type: 'tarvio:agents',
    agents: agents.map((agent) => ({
      id: agent.id,
      name: agent.name,
      state: toRoomletState(agent),
      task: cutText(stripMd(cutText(agent.lastOutput ?? '', 2 * MAX_TASK_LENGTH)), MAX_TASK_LENGTH) || null,
      sprite: getAgentSprite(agent.id),
    })),
  }
}

/** One that has answered is idle, but still goes over its work. */
function toRoomletState(agent: AgentStatusRow): 'working' | 'idle' | 'error' | 'sleeping' {
  const { status } = agent
  if (status === 'running' || (status === 'idle' && isRunning(agent))) return 'working'
  if (status === 'failed') return 'error'
  return status === 'idle' || status === 'paused' ? 'idle' : 'sleeping'
}

// ---- what comes back may be anything

/** `message` may hold the lists itself, or in its `inventory`. */
export function normalizeInventory(message: Record<string, unknown>): EditorInventory {
  const { props, tiles, citizens, behavior } = isRecord(message.inventory) ? message.inventory : message
  const things = (list: unknown) =>
    (Array.isArray(list) ? list : [])
      .map((item) => (isText(item) ? { id: item } : item))
      .flatMap((item) => pickTexts(item, ['id'], ['src']))
  return {
    props: things(props),
    tiles: things(tiles),
    citizens: listed(citizens, ['id', 'name'], ['state', 'position', 'type', 'src']),
    behavior: listed(behavior, ['anchorName'], ['pieceId', 'anchorType']),
  }
}

export function normalizeSelection(selection: unknown): EditorSelection {
  const { activeTab, propIds, tileId, citizenId, anchor } = isRecord(selection) ? selection : {}
  const [place] = pickTexts(anchor, ['pieceId', 'anchorName'], [])
  return {
    activeTab: EDITOR_TABS.find((tab) => tab === activeTab) ?? 'props',
    propIds: Array.isArray(propIds) ? propIds.filter(isText) : [],
    tileId: isText(tileId) ? tileId : null,
    citizenId: isText(citizenId) ? citizenId : null,
    anchor: place ?? null,
  }
}

function listed<Needed extends string, Other extends string>(list: unknown, needed: Needed[], others: Other[]) {
  return (Array.isArray(list) ? list : []).flatMap((item) => pickTexts(item, needed, others))
}

/** None where something that is needed is missing. Only texts are taken over: the side bar draws them. */
function pickTexts<Needed extends string, Other extends string>(item: unknown, needed: Needed[], others: Other[]) {
  if (!isRecord(item) || !listOf(isText)(needed.map((field) => item[field] || undefined))) return []
  const fields = [...needed, ...others].filter((field) => isText(item[field]))
  return [
    Object.fromEntries(fields.map((field) => [field, item[field]])) as Record<Needed, string> &
      Partial<Record<Other, string>>,
  ]
}
