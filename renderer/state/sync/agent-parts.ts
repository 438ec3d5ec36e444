/** An agent's row in parts, so that two devices can each change another one. What stands together follows from each other. */
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { AgentSyncRow } from '../../../window-bridge/sync.ts'

const PARTS = [
  ['name'],
  ['role', 'system_prompt', 'goal', 'promptToFollow'],
  ['permissions'],
  ['model', 'adapterType'],
  ['orgId', 'divisionId', 'departmentId', 'sectionId'],
  ['schedule', 'triggers', 'frequencyMode', 'cronPaused'],
  ['isStopped'],
]

type Fields = Record<string, unknown>

/** Of all but its times: one for each part, with spaces between them. */
export async function digestAgentRow(row: AgentSyncRow): Promise<string> {
  return (await Promise.all(splitRow(row).map(digestOf))).join(' ')
}

/**
 * What this device makes of a row by itself, such as whether an agent rests that holds a seat here, is no change of the user.
 * Behind "|" therefore stands how it would send those parts that it has taken over.
 */
export function joinDigests(inCloud: string, wanted: string, here: string): string {
  const [cloudParts, wantedParts, parts] = [inCloud, wanted, here].map(listDigests)
  const known = cloudParts!.map((digest, at) => (wantedParts![at] === digest ? parts![at] : digest)).join(' ')
  return known === inCloud ? inCloud : `${inCloud}|${known}`
}

/**
 * The other device's row with those parts that were changed here, since both had what `shared` is the digest of. Of a part that
 * both have changed, the later counts.
 */
export async function combineAgentRows(own: AgentSyncRow, other: AgentSyncRow, shared: string): Promise<AgentSyncRow> {
  const [ownDigests, otherDigests] = await Promise.all(
    [own, other].map(async (row) => listDigests(await digestAgentRow(row))),
  )
  const isOwnLater = own.updated_at >= other.updated_at
  const [inCloud, here] = shared.split('|').map(listDigests)
  const isOwn = inCloud!.map(
    (before, at) => ownDigests![at] !== (here ?? inCloud!)[at] && (isOwnLater || otherDigests![at] === before),
  )
  const [ownParts, otherParts] = [splitRow(own), splitRow(other)]
  const fields: Fields = Object.assign({}, ...otherParts.map((part, at) => (isOwn[at] ? ownParts[at] : part)))
  const { name, role, system_prompt, model, permissions, deleted_at, ...config } = fields
  const columns = { name, role, system_prompt, model, permissions, deleted_at } as Omit<AgentSyncRow, 'config'>
  const updatedAt = Math.max(own.updated_at, other.updated_at) + 1
  return { ...other, ...columns, config: JSON.stringify(config), updated_at: updatedAt }
}

const listDigests = (digest: string) => digest.split(' ')

/** The last part is all that stands in no other. */
function splitRow({ name, role, system_prompt, model, permissions, deleted_at, config }: AgentSyncRow): Fields[] {
  const fields: Fields = { ...readConfig(config), name, role, system_prompt, model, permissions, deleted_at }
  const named = PARTS.flat()
  const others = Object.keys(fields).filter((field) => !named.includes(field))
  return [...PARTS, others.sort()].map((part) =>
    Object.fromEntries(part.filter((field) => field in fields).map((field) => [field, fields[field]])),
  )
}

/** Of what comes from the cloud, nothing is certain. */
function readConfig(config: string | null): Fields {
  try {
    const fields: unknown = JSON.parse(config ?? '{}')
    return isRecord(fields) ? fields : {}
  } catch {
    return {}
  }
}

async function digestOf(part: Fields): Promise<string> {
  const bytes = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(JSON.stringify(part)))
  return btoa(String.fromCharCode(...new Uint8Array(bytes).slice(0, 12)))
}
