/**
 * What worked on a web site, learned from browser tasks that succeeded. Each pattern is a memory of the user, with a
 * version in its key.
 */
import { randomUUID } from 'node:crypto'
import { isNumber, isText, oneOf, orAbsent, recordOf } from '../../window-bridge/shapes.ts'
import type { MemoryService } from './memory-service.ts'
import { normalizeRegistrableDomain } from './registrable-domain.ts'

/**
 * Stored patterns are checked against these names: once a name is removed, the patterns that use
 * it are no longer read.
 */
const PATTERN_TYPES = ['targeting', 'mutation_trigger', 'autocomplete_behavior', 'settle_signal', 'custom'] as const
/** From the least to the most certain. */
const CONFIDENCES = ['low', 'medium', 'high'] as const
/**
 * Also the first part of every key, so a change would leave the stored patterns unfound.
 */
const TAG = 'browser-domain-pattern'
const MAX_PATTERNS_KEPT = 50
/**
 * Counted before the shape check, so memories that fail it use up this number too.
 */
const MAX_MEMORIES_READ = 1_000

export type BrowserDomainPattern = {
  domain: string
  pattern_id: string
  pattern_type: (typeof PATTERN_TYPES)[number]
  task_type: string
  description: string
  evidence: { successful_tasks: number; last_confirmed_at: number; sample_task_id?: string }
  confidence: (typeof CONFIDENCES)[number]
  /** Counts up for each organisation, domain and task type. */
  version: number
  created_at: number
}

export type NewBrowserDomainPattern = {
  orgId?: string
  /** A full address, or a host without a port. */
  domain: string
  taskType?: string
  description: string
  patternType?: BrowserDomainPattern['pattern_type']
  confidence?: BrowserDomainPattern['confidence']
  sampleTaskId?: string
  createdBy?: string
  /** Keeps what was known beside the new pattern, instead of confirming it. */
  appendNewVersion?: boolean
}

type StoredPattern = { key: string; pattern: BrowserDomainPattern }

/**
 * Values come back from the memories as text, so their shape is checked here before any field is
 * used.
 */
const isPattern = recordOf<BrowserDomainPattern>({
  domain: isText,
  pattern_id: isText,
  pattern_type: oneOf(...PATTERN_TYPES),
  task_type: isText,
  description: isText,
  evidence: recordOf<BrowserDomainPattern['evidence']>({
    successful_tasks: isNumber,
    last_confirmed_at: isNumber,
    sample_task_id: orAbsent(isText),
  }),
  confidence: oneOf(...CONFIDENCES),
  version: isNumber,
  created_at: isNumber,
})

/** Confirms what is known of the task on that site, or learns it. */
export function addBrowserDomainPattern(memories: MemoryService, input: NewBrowserDomainPattern): BrowserDomainPattern {
  const org = normalizeSegment(input.orgId || 'default-org')
  const domain = normalizeDomain(input.domain)
  const task = normalizeSegment(input.taskType || 'browser_task')
  // The closing colon keeps the task "browser" from also matching the keys of "browser_task".
  const taskPrefix = `${keyPrefix(org, domain)}${task}:`
  const known = readPatterns(memories, org, domain).filter(({ key }) => key.startsWith(taskPrefix))
  // The highest version still stored, so numbering goes on from what is left after older patterns
  // were forgotten.
  const latest = known.sort((a, b) => b.pattern.version - a.pattern.version)[0]

  const pattern =
    latest && !input.appendNewVersion
      ? confirm(latest.pattern, input, memories.now())
      : firstSeen(input, { domain, task, version: (latest?.pattern.version ?? 0) + 1, now: memories.now() })
  // A confirmation keeps its version and thus overwrites the same key; a new version gets a key of
  // its own. The number comes from the stored JSON, so it has to agree with the one in the key.
  memories.set('user', 'user', `${taskPrefix}v${pattern.version}`, JSON.stringify(pattern), {
    createdBy: input.createdBy ?? 'domain-memory',
    tags: [TAG, domain, org],
  })
  // Has to follow the write, so that the new pattern is counted. It may itself be the one to go,
  // when 50 others are more certain; it is returned all the same.
  forgetWeakest(memories, org, domain)
  return pattern
}

/** The latest confirmed first. */
export function listBrowserDomainPatterns(
  memories: MemoryService,
  orgId: string,
  domain: string,
  { limit = MAX_PATTERNS_KEPT }: { limit?: number } = {},
): BrowserDomainPattern[] {
  // The organisation needs the same default as when adding, or patterns stored without one would
  // not be found.
  return readPatterns(memories, normalizeSegment(orgId || 'default-org'), normalizeDomain(domain))
    .map(({ pattern }) => pattern)
    .sort(
      (a, b) =>
        b.evidence.last_confirmed_at - a.evidence.last_confirmed_at ||
        b.version - a.version ||
        certainty(b) - certainty(a),
    )
    .slice(0, limit)
}

/**
 * Id, task type, version and creation time stay. Confidence does not grow with the number of
 * successes; it changes only when the input names one.
 */
function confirm(known: BrowserDomainPattern, input: NewBrowserDomainPattern, now: number): BrowserDomainPattern {
  return {
    ...known,
    description: input.description,
    pattern_type: input.patternType ?? known.pattern_type,
    confidence: input.confidence ?? known.confidence,
    evidence: {
      successful_tasks: known.evidence.successful_tasks + 1,
      last_confirmed_at: now,
      sample_task_id: input.sampleTaskId ?? known.evidence.sample_task_id,
    },
  }
}

function firstSeen(
  input: NewBrowserDomainPattern,
  { domain, task, version, now }: { domain: string; task: string; version: number; now: number },
): BrowserDomainPattern {
  return {
    domain,
    pattern_id: randomUUID(),
    pattern_type: input.patternType ?? 'custom',
    task_type: task,
    description: input.description,
    evidence: { successful_tasks: 1, last_confirmed_at: now, sample_task_id: input.sampleTaskId },
    confidence: input.confidence ?? 'low',
    version,
    created_at: now,
  }
}

/**
 * The limit holds for an organisation and domain as a whole, across task types and versions.
 */
function forgetWeakest(memories: MemoryService, org: string, domain: string) {
  const patterns = readPatterns(memories, org, domain)
  const confirmedAt = ({ evidence, created_at }: BrowserDomainPattern) => evidence.last_confirmed_at || created_at
  const weakestFirst = patterns.sort(
    ({ pattern: a }, { pattern: b }) =>
      certainty(a) - certainty(b) || confirmedAt(a) - confirmedAt(b) || a.created_at - b.created_at,
  )
  // Without the lower bound of 0, 30 patterns would give slice(0, -20) and the 10 weakest would be
  // deleted although there is room.
  for (const { key } of weakestFirst.slice(0, Math.max(0, patterns.length - MAX_PATTERNS_KEPT))) {
    memories.delete('user', 'user', key)
  }
}

function readPatterns(memories: MemoryService, org: string, domain: string): StoredPattern[] {
  const prefix = keyPrefix(org, domain)
  return memories
    .list('user', 'user', { prefix, limit: MAX_MEMORIES_READ })
    .filter(({ key }) => key.startsWith(prefix)) // to the list, "_" stands for any character
    .flatMap(({ key, value }) => {
      // A memory that cannot be read as a pattern is skipped but not deleted, and does not count
      // towards the 50.
      const pattern = parsePattern(value)
      return pattern ? [{ key, pattern }] : []
    })
}

function parsePattern(value: string): BrowserDomainPattern | null {
  try {
    const pattern: unknown = JSON.parse(value)
    return isPattern(pattern) ? pattern : null
  } catch {
    return null // somebody has edited the memory
  }
}

function keyPrefix(org: string, domain: string): string {
  return `${TAG}:${org}:${domain}:`
}

function normalizeDomain(domain: string): string {
  return normalizeRegistrableDomain(domain) ?? domain.trim().toLowerCase().replace(/\.$/, '')
}

/**
 * Turns " My Org! " into "my_org". Colons become "_" as well, so a segment cannot add a part to
 * the key.
 */
function normalizeSegment(text: string): string {
  const segment = text
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9._-]+/g, '_')
    .replace(/^_+|_+$/g, '')
  // Text without a single usable character, such as "!!!", would otherwise leave an empty part in
  // the key.
  return segment || 'unknown'
}

/**
 * From 0 for low to 2 for high, so the order of CONFIDENCES decides what is forgotten first.
 */
function certainty({ confidence }: BrowserDomainPattern): number {
  return CONFIDENCES.indexOf(confidence)
}
