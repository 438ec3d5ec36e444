/** The vault as coding CLIs see it. Each tool is one call of the vault's socket. */
import type { McpTool } from '../mcp-stdio/serve-mcp.ts'

type Arguments = Record<string, unknown>
type VaultCall = { method: string; params?: object }
/**
 * The name, description and schema are listed for the CLI. `toCall` stays in this process and
 * turns the arguments into the method and parameters that go over the socket.
 */
export type VaultMcpTool = McpTool & {
  /** Throws when an argument is missing that the tool cannot do without. */
  toCall(args: Arguments): VaultCall
}

const text = (description: string) => ({ type: 'string', description })
const scope = (names: string[], description: string) => ({ type: 'string', enum: names, description })
const scopeFilter = scope(['user', 'global', 'agent', 'department', 'section'], 'Optional scope filter.')
/**
 * Builds the object schema of a tool. Without required names the spread of `false` adds nothing,
 * so `takes({})` has no `required` field at all.
 */
const takes = (properties: object, ...required: string[]) => ({
  type: 'object',
  properties,
  ...(required.length > 0 && { required }),
})

/**
 * A schema only tells the CLI what to send. Arguments that `toCall` does not check itself, such as
 * a scope, pass on as they came, and those that are undefined disappear when the request becomes
 * JSON.
 */
export const VAULT_MCP_TOOLS: VaultMcpTool[] = [
  {
    name: 'vault_search',
    description:
      'Search the Tarvio vault (FTS5 + semantic) across all scopes or a specific scope. Returns the top matches with snippets.',
    inputSchema: takes(
      {
        query: text('Search query string.'),
        scope: scopeFilter,
        limit: { type: 'number', description: 'Maximum number of results (default 8, max 50).' },
      },
      'query',
    ),
    // A limit of another type, such as the text '5', is dropped rather than refused, so the search
    // runs as if none had been given.
    toCall({ query, scope, limit }) {
      if (!isFilledText(query)) throw new Error('vault_search requires a non-empty query')
      return { method: 'vault.search', params: { query, scope, limit: typeof limit === 'number' ? limit : undefined } }
    },
  },
  {
    name: 'vault_read',
    description: 'Read a full memory entry from the vault by its composite id (scope:scopeId:key).',
    inputSchema: takes({ id: text('Composite id: scope:scopeId:key.') }, 'id'),
    // An empty id passes this check, but `splitId` then refuses it for want of colons.
    toCall({ id }) {
      if (typeof id !== 'string') throw new Error('vault_read requires id')
      return { method: 'vault.read', params: splitId(id) }
    },
  },
  {
    name: 'vault_write',
    description:
      'Write or update a memory in the user or global vault. [[wikilinks]] in content become graph edges automatically.',
    inputSchema: takes(
      {
        title: text('Optional title; slugified to key if provided.'),
        content: text('Memory body.'),
        scope: scope(['user', 'global'], 'Scope; defaults to user.'),
        scopeId: text('Optional scope id; defaults to the canonical singleton for the scope.'),
        tags: { type: 'array', items: { type: 'string' }, description: 'Optional tag strings.' },
      },
      'content',
    ),
    // The tool's `content` travels as `value`, the name under which the vault's method expects it.
    toCall({ title, content, scope, scopeId, tags }) {
      if (!isFilledText(content)) throw new Error('vault_write requires content')
      return { method: 'vault.write', params: { title, value: content, scope, scopeId, tags, client: 'mcp' } }
    },
  },
  {
    name: 'vault_link',
    description:
      'Create an explicit link from source_id to target_title by appending a [[target_title]] wikilink under a "Related:" section in the source content.',
    inputSchema: takes(
      {
        source_id: text('Composite id of source memory (scope:scopeId:key).'),
        target_title: text('Target memory title.'),
      },
      'source_id',
      'target_title',
    ),
    // The id is taken apart and its key renamed: 'user:user:my-key' becomes scope 'user', scopeId
    // 'user' and sourceKey 'my-key'.
    toCall({ source_id: id, target_title: targetTitle }) {
      if (typeof id !== 'string') throw new Error('vault_link requires source_id')
      if (typeof targetTitle !== 'string') throw new Error('vault_link requires target_title')
      const { key: sourceKey, ...source } = splitId(id)
      return { method: 'vault.link', params: { ...source, sourceKey, targetTitle, client: 'mcp' } }
    },
  },
  {
    name: 'vault_graph',
    description: 'Return the vault graph as {nodes, edges}. Optional scope filter.',
    inputSchema: takes({ scope: scopeFilter }),
    toCall: ({ scope }) => ({ method: 'vault.graph', params: { scope } }),
  },
  {
    name: 'vault_lint',
    description:
      'Return lint diagnostics for the user vault: orphans (no inbound or outbound edges), unresolved wikilinks (target pages that do not exist), stale pages (not updated recently), and duplicate pairs (high cosine similarity on embeddings). Each result carries key, title, and updatedAt inline.',
    inputSchema: takes({}),
    toCall: () => ({ method: 'vault.lint' }),
  },
]

/**
 * Only the empty string counts as not filled; a text of spaces passes.
 */
function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

/** Only the key may hold colons. */
function splitId(id: string) {
  // The first two groups stop at the earliest colon and the last takes the rest, so 'user:x:k:1'
  // gives 'user', 'x' and 'k:1'. The `s` flag lets line breaks through. With fewer than two colons
  // nothing matches and `key` stays undefined, while 'a:b:' passes with an empty key.
  const [, scope, scopeId, key] = /^(.*?):(.*?):(.*)$/s.exec(id) ?? []
  if (key === undefined) throw new Error(`invalid id '${id}': expected 'scope:scopeId:key'`)
  return { scope, scopeId, key }
}
