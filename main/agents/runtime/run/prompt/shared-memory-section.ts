/*
 * Builds the part of a prompt that shows an agent the newest shared memories, from its own up to
 * the global ones. Each place is read, filtered and formatted by itself, and a place without lines
 * loses its heading. When no place has lines, the result is an empty string.
 */
import type { MemoryScope } from '../../../../../window-bridge/memory.ts'
import { errorMessage } from '../../../../../window-bridge/result.ts'
import { cutText } from '../../../../cut-text.ts'
import { toLocalDay } from '../../../../local-day.ts'
import { LEDGER_KEYS } from '../../../../memory/agents/index.ts'
import type { MemoryService } from '../../../../memory/index.ts'
import type { AgentConfig } from '../../../agent-config.ts'

const SHOWN_OF_VALUE = 150

/** The newest memories of the places that the agent belongs to, without those that stand in `told`. */
export function buildSharedMemoryBlock(memories: MemoryService, config: AgentConfig, told: string): string {
  const { id, departmentId, sectionId } = config
  const places: [title: string, scope: MemoryScope, scopeId: string, limit: number][] = [
    ['Agent Memory', 'agent', id, 10],
    ['Department Memory', 'department', departmentId, 5],
    ['Section Memory', 'section', sectionId, 5],
    ['Global Memory', 'global', 'global', 5],
  ]
  const blocks = places.flatMap(([title, scope, scopeId, limit]) => {
    // An agent without a department or section has no id to look up, so that place is skipped.
    const lines = scopeId ? listLines(memories, scope, scopeId, limit, told) : []
    return lines.length > 0 ? [`### ${title}\n${lines.join('\n')}`] : []
  })
  return blocks.length > 0 ? `\n\n## Shared Memory\n${blocks.join('\n')}` : ''
}

function listLines(
  memories: MemoryService,
  scope: MemoryScope,
  scopeId: string,
  limit: number,
  told: string,
): string[] {
  try {
    const newest = memories.list(scope, scopeId, { limit, withoutKeys: LEDGER_KEYS })
    // The comparison takes the cut text, so a long memory counts as told once its beginning stands
    // there. Filtering comes after the limit: of 10 read with 4 told, 6 are shown.
    const news = newest.filter(({ value }) => !told.includes(cutText(value.trim(), SHOWN_OF_VALUE)))
    return news.map(
      ({ key, value, updatedAt }) => `- **${shorten(key)}** (${toLocalDay(new Date(updatedAt))}): ${shorten(value)}`,
    )
  } catch (error) {
    // One unreadable place costs only its own lines.
    memories.log(`[memory] ${scope} not read for a prompt: ${errorMessage(error)}`)
    return []
  }
}

function shorten(value: string): string {
  return value.length > SHOWN_OF_VALUE ? `${cutText(value, SHOWN_OF_VALUE)}...` : value
}
