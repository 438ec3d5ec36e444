/** What worked on a web site is remembered, and told to the next agent that goes there. */
import {
  addBrowserDomainPattern,
  type BrowserDomainPattern,
  listBrowserDomainPatterns,
  type MemoryService,
  normalizeRegistrableDomain,
} from '../../memory/index.ts'
import type { BrowserToolResult } from './action-result.ts'
import type { ActionHistoryEntry } from './escalation-ledger.ts'
import { isSwitchedOn } from './switches.ts'

/**
 * Asked for is more than is shown: the agent gets at most SHOWN_PATTERNS of them, but the count it
 * is told is that of all the patterns that came back.
 */
const MAX_PATTERNS = 50
const SHOWN_PATTERNS = 3

/** The first that fits decides. */
const KINDS_BY_TEXT: [kind: string, words: string][] = [
  ['transaction', 'book|reserve|reservation|flight|hotel|checkout|purchase|buy|order|cart|ticket|rental'],
  ['auth', 'log in|login|sign in|signin|auth|password|account'],
  ['research', 'search|find|look up|research|compare|read|inspect|visit|open|go to|navigate'],
  ['form_fill', 'form|fill|submit|apply|register|sign up|signup|enter'],
]
/**
 * Used only when no word of the task fits. The order counts here too: a task with both type and
 * navigate among its actions is form_fill.
 */
const KINDS_BY_TOOL: [kind: string, tools: string[]][] = [
  ['extraction', ['extract', 'extract_text']],
  ['form_fill', ['type']],
  ['navigation', ['open', 'navigate', 'new_tab']],
]

type Entry = Pick<ActionHistoryEntry, 'tool' | 'ok' | 'page_url' | 'actionability_duration_ms'>
type Task = { orgId: string; task: string; taskId: string; entries: Entry[] }

/**
 * "Find a flight" is a transaction, because that row is tried before the one with "find". Only
 * whole words count, in upper or lower case, so "booking" does not match "book". Where neither
 * words nor tools fit, the answer is browser_task.
 */
export function classifyBrowserTask(task: string, entries: Pick<Entry, 'tool'>[]): string {
  const byText = KINDS_BY_TEXT.find(([, words]) => new RegExp(`\\b(?:${words})\\b`, 'i').test(task))
  const byTool = () => KINDS_BY_TOOL.find(([, tools]) => entries.some(({ tool }) => tools.includes(tool)))
  return (byText ?? byTool())?.[0] ?? 'browser_task'
}

/**
 * Three entries with times of 100, none and 201 give "3 browser actions" and an average of 151ms:
 * the entry without a time counts as an action but not towards the average.
 */
export function describeSuccess(domain: string, kind: string, entries: Entry[]): string {
  const times = entries.flatMap(({ actionability_duration_ms: time }) => (Number.isFinite(time) ? [time!] : []))
  // Without any times this is 0 / 0 and so NaN, but then the text below takes the branch that
  // leaves the average out.
  const average = Math.round(times.reduce((sum, time) => sum + time, 0) / times.length)
  const timing =
    times.length > 0 ? `with average actionability duration ${average}ms` : 'with no actionability timing samples'
  const actions = `${entries.length} browser action${entries.length === 1 ? '' : 's'}`
  return `${kind} task completed successfully on ${domain} using ${actions}, ${timing}`
}

/**
 * Stores one pattern for each domain on which an action succeeded. Failed actions and those
 * without an address are dropped first, so they count neither for the kind nor for the average.
 */
export function learnDomainPatterns(memories: MemoryService, { orgId, task, taskId, entries }: Task): void {
  if (!isSwitchedOn('TARVIO_ENABLE_DOMAIN_MEMORY')) return
  const succeeded = entries.filter(({ ok, page_url }) => ok && page_url)
  const byDomain = Map.groupBy(succeeded, ({ page_url }) => normalizeRegistrableDomain(page_url!))
  for (const [domain, done] of byDomain) {
    // Addresses without a registrable domain share one empty group, under which nothing could be
    // found again.
    if (!domain) continue
    // Judged by the actions on this domain alone, so one task can leave different kinds on two
    // domains when its words decide nothing.
    const taskType = classifyBrowserTask(task, done)
    addBrowserDomainPattern(memories, {
      orgId,
      domain,
      taskType,
      patternType: 'custom',
      description: describeSuccess(domain, taskType, done),
      confidence: 'low',
      sampleTaskId: taskId,
      createdBy: 'embedded-browser-manager',
    })
  }
}

/** Answers the domain of the page that was opened; told is only what the agent hasn't been told last. */
export function attachDomainMemory(
  result: BrowserToolResult,
  { memories, orgId, url, lastDomain }: { memories: MemoryService; orgId: string; url: unknown; lastDomain?: string },
): string | undefined {
  // The caller hands the answer back as lastDomain next time. Where nothing was opened or the
  // switch is off, the old value is returned, so that the memory of what was told is not lost.
  if (!isSwitchedOn('TARVIO_ENABLE_DOMAIN_MEMORY') || !result.success) return lastDomain
  // The address where the page ended up comes before the one that was asked for, since a redirect
  // may lead to another domain. Empty strings are passed over as well.
  const address = result.pageUrl || result.observed_change?.new_url || url
  const domain = typeof address === 'string' ? normalizeRegistrableDomain(address) : null
  if (!domain || domain === lastDomain) return lastDomain
  const patterns = listBrowserDomainPatterns(memories, orgId, domain, { limit: MAX_PATTERNS })
  // The domain is answered even though nothing is known of it, which spares the same query on the
  // next page there.
  if (patterns.length === 0) return domain
  const summary = domainMemorySummary(domain, patterns)
  result.domain_memory_summary = summary
  result.domain_memory = { domain, count: patterns.length, patterns: patterns.slice(0, SHOWN_PATTERNS) }
  const block = `[domain_memory]\n${summary}\n[/domain_memory]`
  const { data } = result
  // The result is changed in place. Text gets the block in front, an object gets one more field,
  // and where there is no data the block becomes the data.
  if (typeof data === 'string') result.data = `${block}\n\n${data}`
  else result.data = data ? { ...data, domain_memory: summary } : block
  return domain
}

/**
 * Seven patterns give "We have 7 learned patterns" and "Top 3"; with two, both numbers are 2. The
 * patterns are shown in the order in which they are passed in.
 */
export function domainMemorySummary(domain: string, patterns: BrowserDomainPattern[]): string {
  const shown = patterns.slice(0, SHOWN_PATTERNS)
  return [
    `We have ${patterns.length} learned patterns for this domain (${domain}). Top ${shown.length}:`,
    ...shown.map(
      ({ description, confidence, version, evidence }) =>
        `- ${description} (${confidence}, v${version}, ${evidence.successful_tasks} confirmations)`,
    ),
  ].join('\n')
}
