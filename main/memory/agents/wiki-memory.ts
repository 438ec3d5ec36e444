/** The memories that match what an agent is or does, and the rules by which agents use and write them. */
import type { MemoryEntry } from '../../../window-bridge/memory.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { toLocalDay } from '../../local-day.ts'
import type { MemoryService } from '../memory-service.ts'
import { LEDGER_KEYS } from '../memory-tags.ts'
import { type AgentDescription, accessibleScopes } from './agent-description.ts'
import { fold, opening, shorten } from './shortened.ts'

const MAX_MEMORIES = 6
const MAX_VALUE_LENGTH = 900
/** Some memories have thousands of tags. */
const MAX_HEADING_LENGTH = 500
const MAX_SEARCH_TEXT_LENGTH = 4_000
const MAX_TERMS = 18
/** Of a term with hyphens. The search takes 200 words in all. */
const MAX_PARTS = 10

const STOP_WORDS = new Set(
  'about above after again agent agents also always before being build could deliver delivery every from have into make must need needs only prompt reply role run runs scheduled should task that their there these this with what when where which while will work would your'.split(
    ' ',
  ),
)

/**
 * For a prompt; empty when nothing matches. `text` is the task at hand, or empty for what the agent is in general. What stands
 * in its instructions is not told again, nor are the memories of the user with the keys `told`.
 */
export function searchWikiMemory(
  memories: MemoryService,
  agent: AgentDescription,
  text: string,
  heading?: string,
  told: string[] = [],
  instructions = '',
): string {
  const { name, role, goal, promptToFollow, description, systemPrompt } = agent
  const texts = [text, name, role, goal, promptToFollow, description, systemPrompt].map((part) => part?.trim())
  const terms = findTerms(fold(opening(texts.filter(Boolean).join('\n'))).slice(0, MAX_SEARCH_TEXT_LENGTH))
  if (terms.length === 0) return ''
  const query = terms.map((term) => `"${term}"`).join(' OR ')
  try {
    const limit = MAX_MEMORIES + told.length + (instructions ? MAX_MEMORIES : 0)
    const options = { accessibleScopes: accessibleScopes(agent), withoutKeys: LEDGER_KEYS, limit }
    const entries = memories.search(query, options).map(({ entry }) => entry)
    const isTold = (entry: MemoryEntry) =>
      (entry.scope === 'user' && told.includes(entry.key)) || instructions.includes(writeMemory(entry))
    const news = entries.filter((entry) => !isTold(entry))
    return buildWikiMemoryBlock(news.slice(0, MAX_MEMORIES), heading)
  } catch (error) {
    // Once the account is left, the next user may read the log.
    if (!memories.closed) memories.log(`[memory] no memories found for ${agent.id}: ${errorMessage(error)}`)
    return ''
  }
}

function findTerms(text: string): string[] {
  const terms = new Map<string, string>()
  for (const [term] of text.matchAll(/\p{L}[\p{L}\p{M}\p{N}_-]{2,}/gu)) {
    const word = term.toLowerCase()
    if (term.split(/[-_]+/).length > MAX_PARTS) continue
    if (!STOP_WORDS.has(word) && !terms.has(word)) terms.set(word, term)
  }
  return [...terms.values()].slice(0, MAX_TERMS)
}

function buildWikiMemoryBlock(entries: MemoryEntry[], heading = 'Relevant Wiki Memory'): string {
  if (entries.length === 0) return ''
  return `## ${heading}
These memories come from Tarvio's shared wiki/vault. Treat them as persistent context, but verify stale operational facts when needed.

${entries.map(writeMemory).join('\n\n')}`
}

/** With its day: "until the end of the month" may be half a year old. */
function writeMemory({ scope, scopeId, key, tags, value, updatedAt }: MemoryEntry): string {
  const labels = tags?.length ? ` tags=${tags.join(',')}` : ''
  const day = toLocalDay(new Date(updatedAt))
  const heading = shorten(fold(`${scope}:${scopeId}:${key} date=${day}${labels}`), MAX_HEADING_LENGTH)
  return `### ${heading}\n${shorten(value.trim(), MAX_VALUE_LENGTH)}`
}

/** For agents with the app's own memory tools. Most have only those for their own notes. */
export function buildMemoryRules(toolNames: string[]): string {
  const nameOf = (tool: string, own: string) => (toolNames.includes(tool) ? tool : own)
  return `## Wiki Memory Rules
Use shared memory as the durable source of truth for facts that should survive future runs.
- Search with ${nameOf('memory_search', 'recall')} when a task depends on prior user/company/project context.
- When the user corrects you, defines a durable fact, names their company/client/project, or clarifies what something means, immediately call ${nameOf('memory_write', 'remember')}.
- Prefer the user or global wiki/vault for user-wide facts when that tool is available; otherwise write to your agent scope.
- Do not keep asking the user for the same durable fact after it has been written or recalled.`
}

/** For agents that reach the memories through the vault's MCP server. */
export const VAULT_MEMORY_RULES = `## Wiki Memory Rules
You have access to Tarvio's shared wiki/vault memory through the tarvio_vault MCP tools.
- Search it with vault_search when the task depends on prior user/company/project context.
- When the user corrects you, defines a durable fact, names their company/client/project, or clarifies what something means, immediately write that fact with vault_write.
- Use stable titles and [[wikilinks]] for named entities when useful. Example: title "Calyxo Company Context", content "[[Calyxo]] is the user's company..."
- Do not keep asking the user for the same durable fact after it has been written or recalled.`
