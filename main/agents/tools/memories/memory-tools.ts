/** The memories that an agent shares with the user and with others of its organisation. */
import type { MemoryScope, ScopeInstance } from '../../../../window-bridge/memory.ts'
import { cutText } from '../../../cut-text.ts'
import { contentOf, textOf } from '../../../engine/tools/argument-values.ts'
import { toLocalDay } from '../../../local-day.ts'
import { LEDGER_KEYS } from '../../../memory/agents/index.ts'
import type { MemoryService } from '../../../memory/index.ts'
import { openMemories } from '../../runtime/run/open-memories.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { AgentToolExecutor, AgentToolExecutors, ToolAnswer } from '../agent-tool-executor.ts'
import { splitTags } from '../notes/split-tags.ts'

/**
 * Longest value, in characters, that memory_list shows. memory_read and memory_search give values
 * whole.
 */
const SHOWN_OF_VALUE = 200

/**
 * Read, write and list go through inScope, which checks the place before they touch the memories.
 * Search may come without a place, so it uses withMemories and makes that check itself.
 */
export function createMemoryTools() {
  return {
    memory_read: inScope((memories, { scope, scopeId }, params) => {
      // A missing key is an ordinary answer and not an error.
      const entry = memories.get(scope, scopeId, textOf(params['key']))
      if (!entry) return 'Not found'
      const { key, value, createdBy, updatedAt, tags } = entry
      return JSON.stringify({ key, value, scope, scopeId, createdBy, updatedAt, tags })
    }),

    memory_write: inScope((memories, { scope, scopeId }, params, { parts }) => {
      // createdBy comes from the agent's settings and never from the parameters, so a model cannot
      // write in another's name. The tag agent-tool always stands first: " spring,, red" is stored
      // as agent-tool, spring, red.
      const { id, key } = memories.set(scope, scopeId, textOf(params['key']), contentOf(params['value']), {
        createdBy: parts.agent.config.id,
        tags: ['agent-tool', ...splitTags(textOf(params['tags']))],
      })
      return JSON.stringify({ id, key, scope, scopeId })
    }),

    memory_search: withMemories(async (memories, params, setting) => {
      const place = placeOf(params)
      const refusal = place && refuseStranger(place, setting)
      if (refusal) return refusal
      // Without both scope and scopeId the search covers the places open to this agent. A scope
      // given alone does not narrow it.
      const where = place ?? { accessibleScopes: setting.getAccessibleScopes() }
      // Models ask in whole sentences.
      const results = await memories.search(textOf(params['query']), { ...where, ...limitOf(params), semantic: true })
      return JSON.stringify(
        results.map(({ entry: { key, value, scope, scopeId, updatedAt }, rank }) => ({
          ...{ key, value, scope, scopeId, rank },
          date: toLocalDay(new Date(updatedAt)),
        })),
      )
    }),

    memory_list: inScope((memories, { scope, scopeId }, params) => {
      const prefix = textOf(params['prefix'])
      // Soon the newest hundred would all be accounts of its runs.
      const withoutKeys = prefix ? [] : LEDGER_KEYS
      const entries = memories.list(scope, scopeId, { prefix, withoutKeys, ...limitOf(params) })
      // Values are shortened to keep the list small. The key and place in each row are what
      // memory_read needs for the whole text.
      return JSON.stringify(entries.map(({ key, value }) => ({ key, value: shorten(value), scope, scopeId })))
    }),
  } satisfies AgentToolExecutors
}

type Execute = (
  memories: MemoryService,
  params: Record<string, unknown>,
  setting: ToolSetting,
) => ToolAnswer | Promise<ToolAnswer>
type ExecuteInScope = (
  memories: MemoryService,
  place: ScopeInstance,
  params: Record<string, unknown>,
  setting: ToolSetting,
) => ToolAnswer

function withMemories(execute: Execute): AgentToolExecutor {
  // The memories are opened at each call, since they belong to the run's setting and not to the
  // tool set.
  return (params, setting) => {
    const memories = openMemories(setting.parts)
    return memories ? execute(memories, params, setting) : toolErrorResult('Memory service not available')
  }
}

function inScope(execute: ExecuteInScope): AgentToolExecutor {
  return withMemories((memories, params, setting) => {
    const place = { scope: params['scope'] as MemoryScope, scopeId: textOf(params['scopeId']) }
    // refuseStranger gives null for an open place, and only then does execute run. Anything else
    // it gives is the answer.
    return refuseStranger(place, setting) ?? execute(memories, place, params, setting)
  })
}

/** null unless both are given. */
function placeOf({ scope, scopeId }: Record<string, unknown>): ScopeInstance | null {
  return scope && scopeId ? { scope: scope as MemoryScope, scopeId: textOf(scopeId) } : null
}

function refuseStranger({ scope, scopeId }: ScopeInstance, setting: ToolSetting) {
  if (setting.isScopeAccessible(scope, scopeId)) return null
  // The open places are named so that the model can correct its next call.
  const own = setting.getAccessibleScopes().map((place) => `${place.scope}:${place.scopeId}`)
  return toolErrorResult(`Access denied: you cannot access scope ${scope}:${scopeId}. Yours are ${own.join(', ')}.`)
}

function limitOf({ limit }: Record<string, unknown>): { limit?: number } {
  // Missing, zero, negative or unreadable limits are left out, so that the service uses its own.
  // Rounding up turns 0.5 into 1, where rounding down would ask for 0 entries.
  return Number(limit) > 0 ? { limit: Math.ceil(Number(limit)) } : {}
}

function shorten(value: string): string {
  // A value of 250 characters is cut at 200 and gets three dots, while one of exactly 200 stays
  // whole.
  return value.length > SHOWN_OF_VALUE ? `${cutText(value, SHOWN_OF_VALUE)}...` : value
}
