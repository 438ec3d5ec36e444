/*
 * Describes to the model the four tools that read, write, search and list shared memories. The
 * same parameter objects for scope, scopeId and key serve several tools, so a changed wording
 * reaches each of them. Nothing runs here: the executors in memory-tools.ts carry the same tool
 * names and read the parameters by the names given here, so a renaming must be made in both
 * places.
 */
import type { MemoryScope } from '../../../../window-bridge/memory.ts'
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * The type refuses an unknown scope but does not notice one that is left out, so a new scope must
 * be added by hand.
 */
const SCOPES: MemoryScope[] = ['user', 'agent', 'department', 'section', 'global']

const scope = { type: 'string', enum: SCOPES, description: 'Memory scope' }
const scopeId = {
  type: 'string',
  description:
    'Whose memory: "user" in the scope user, "global" in global, else the id of the agent, department or section',
}
const key = { type: 'string', description: 'Key of the entry' }

/**
 * The defaults of 20 and 100 are only told here. The executors pass on no limit when none is
 * given, so these numbers have to agree with the memory service.
 */
export const MEMORY_TOOL_DEFINITIONS = {
  memory_read: {
    description:
      'Read one key of the shared wiki memory. Scopes: user (facts about the user), agent (your private memory), department, section and global.',
    parameters: { scope, scopeId, key },
    required: ['scope', 'scopeId', 'key'],
  },
  memory_write: {
    description:
      'Write or update a key-value pair of the shared wiki memory. It is saved to the searchable vault at once, and [[wikilinks]] in the value become links between memories. Use it whenever the user corrects you, defines a durable fact, or gives project or company context that future runs should remember.',
    parameters: {
      scope,
      scopeId,
      key,
      value: { type: 'string', description: 'What to store' },
      tags: { type: 'string', description: 'Comma-separated tags' },
    },
    required: ['scope', 'scopeId', 'key', 'value'],
  },
  memory_search: {
    description:
      'Full-text search of the shared wiki memory. Without a scope it searches every scope that you may read.',
    parameters: {
      query: { type: 'string', description: 'Words to search for' },
      scope,
      scopeId,
      limit: { type: 'number', description: 'Most results to return (default 20)' },
    },
    required: ['query'],
  },
  memory_list: {
    description: 'List the keys of one scope of the shared wiki memory.',
    parameters: {
      scope,
      scopeId,
      prefix: { type: 'string', description: 'List only the keys that start with this' },
      limit: { type: 'number', description: 'Most keys to return (default 100)' },
    },
    required: ['scope', 'scopeId'],
  },
} satisfies AgentToolDefinitions
