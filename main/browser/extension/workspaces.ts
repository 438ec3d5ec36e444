/** Groups of tabs in the user's own browser, each of which belongs to one chat or agent. */
import { isText } from '../../../window-bridge/shapes.ts'

export type WorkspaceOwner = {
  ownerKind: string
  ownerId: string
  ownerName?: string | null
  label?: string | null
  color?: string | null
}

export type ChromeWorkspace = {
  key: string
  ownerKind: string
  ownerId: string
  ownerName: string | null
  label: string
  color: GroupColor
}

/** In the order by which a hash picks one. */
export const WORKSPACE_GROUP_COLORS = [
  'blue',
  'cyan',
  'green',
  'grey',
  'orange',
  'pink',
  'purple',
  'red',
  'yellow',
] as const
/**
 * Derived from the list above, so that a colour added there is also allowed here.
 */
export type GroupColor = (typeof WORKSPACE_GROUP_COLORS)[number]

const MAX_LABEL_LENGTH = 20
/** Each colour begins where the one before ends. */
const HUES_BELOW: [hue: number, color: GroupColor][] = [
  [12, 'red'],
  [45, 'orange'],
  [70, 'yellow'],
  [165, 'green'],
  [205, 'cyan'],
  [255, 'blue'],
  [315, 'purple'],
  [345, 'pink'],
]

/**
 * Built from kind and id alone: another name, label or colour leaves an owner with the same key.
 */
export function chromeWorkspaceKey({ ownerKind, ownerId }: WorkspaceOwner): string {
  return `${ownerKind}:${ownerId}`
}

/**
 * Fills in what the owner left out. The id seeds the colour, so a renamed owner without a usable
 * colour of its own keeps the one it had; the label is the seed when the id is empty.
 */
export function normalizeWorkspace(owner: WorkspaceOwner): ChromeWorkspace {
  const label = workspaceLabel(owner.label, owner.ownerName)
  return {
    key: chromeWorkspaceKey(owner),
    ownerKind: owner.ownerKind,
    ownerId: owner.ownerId,
    ownerName: owner.ownerName || null,
    label,
    color: resolveWorkspaceColor(owner.color, owner.ownerId || label),
  }
}

export function workspaceLabel(label: unknown, name: unknown, fallback = 'Tarvio'): string {
  const given = [label, name, fallback].find((text): text is string => isText(text) && text !== '') ?? ''
  // Runs of white space become one space before the cut, so they use up no length: "Fix   the
  // login page now" becomes "Fix the login page n", 20 characters. A text of nothing but blanks
  // ends as the last default.
  return given.trim().replace(/\s+/g, ' ').slice(0, MAX_LABEL_LENGTH) || 'Tarvio'
}

/** The nearest of the few colours that groups can have. */
export function resolveWorkspaceColor(color: string | null | undefined, seed: string): GroupColor {
  const name = (color ?? '').trim().toLowerCase()
  // An exact name wins; next comes a colour in numbers, and the seed decides when neither can be
  // read.
  const known = WORKSPACE_GROUP_COLORS.find((groupColor) => groupColor === name)
  if (known) return known
  const channels = parseHexColor(name)
  if (!channels) return colorForSeed(seed)
  const hue = hueOf(channels)
  // The first end above the hue wins, so the table must stay in rising order. #ff8800 has a hue of
  // 32, which is not below 12 but below 45: orange. From 345 on the circle is back at red.
  return HUES_BELOW.find(([end]) => hue < end)?.[1] ?? 'red'
}

export function parseHexColor(color: string): [number, number, number] | null {
  const digits = color.replace(/^#/, '')
  const pairs =
    /^([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})$/i.exec(digits) ?? /^([0-9a-f])([0-9a-f])([0-9a-f])$/i.exec(digits)
  // A single digit stands for itself twice, as in CSS: #f80 gives 255, 136 and 0.
  if (pairs) return toChannels(pairs, (text) => Number.parseInt(text.length === 1 ? text + text : text, 16))
  const decimals = /rgba?\(\s*(\d{1,3})\s*,\s*(\d{1,3})\s*,\s*(\d{1,3})/.exec(color)
  // Three digits can say more than a channel holds, so 300 counts as 255. An alpha value is passed
  // over.
  return decimals && toChannels(decimals, (text) => Math.min(Number(text), 255))
}

function toChannels(found: RegExpExecArray, read: (text: string) => number): [number, number, number] {
  return [read(found[1]!), read(found[2]!), read(found[3]!)]
}

/**
 * The hue in degrees, from 0 up to but not including 360.
 */
function hueOf(channels: [number, number, number]): number {
  const [red, green, blue] = channels.map((channel) => channel / 255) as [number, number, number]
  const max = Math.max(red, green, blue)
  const delta = max - Math.min(red, green, blue)
  if (delta === 0) return 0
  // Where blue exceeds green the angle would be negative, so a full turn is added: 255, 0, 51
  // gives -12 and thus 348.
  if (max === red) return (60 * (green - blue)) / delta + (green < blue ? 360 : 0)
  return max === green ? (60 * (blue - red)) / delta + 120 : (60 * (red - green)) / delta + 240
}

/**
 * The same seed gives the same colour as long as the list keeps its order and length. "ab" gives
 * 97 * 31 + 98 = 3105, which 9 divides without a rest, so it is blue; an empty seed is blue too.
 */
export function colorForSeed(seed: string): GroupColor {
  let hash = 0
  // Math.imul and the | 0 keep the hash within 32 signed bits. It can therefore be negative, which
  // is why its absolute value is taken below.
  for (let index = 0; index < seed.length; index++) hash = (Math.imul(hash, 31) + seed.charCodeAt(index)) | 0
  return WORKSPACE_GROUP_COLORS[Math.abs(hash) % WORKSPACE_GROUP_COLORS.length]!
}
