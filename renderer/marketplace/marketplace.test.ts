/*
 * Checks the rules behind the marketplace without drawing it: which plugins are shown and in which
 * order, how cards word their facts, and how an agent gets from listed to imported. Apart from the
 * last, the tests give plain values to functions and compare what comes back. The last one runs an
 * agent registry over a fake page link and changes the link's answers between its steps, so those
 * steps depend on their order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FakePageLink } from '../../test/fakes/page-link.ts'
import type { AgentCatalogEntry } from '../../window-bridge/agent-catalog.ts'
import type { MarketplaceItem } from '../../window-bridge/marketplace.ts'
import { createTarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { createAgentRegistry, filterAgents, statusOf } from './agent-registry.ts'
import { arrangeCards, filterPlugins, toSearchable } from './plugin-list.ts'
import { formatCount, installTargetOf, metaLine } from './plugin-texts.ts'

/**
 * Joined without a separator, so that the order of one-letter ids reads as one word, such as
 * "acdb".
 */
const idsOf = (items: readonly { id: string }[]) => items.map(({ id }) => id).join('')
/**
 * The cast lets a test name only the fields it is about. They are spread last and so replace the
 * defaults.
 */
const plugin = (id: string, fields: Partial<MarketplaceItem> = {}) =>
  ({ id, name: id, source: 'github', tags: [], ...fields }) as unknown as MarketplaceItem

/**
 * `a` has tags from two categories, `b` is known by its install type, and `d` has neither source
 * nor tags: it counts as official and must not break the search.
 */
const plugins = [
  plugin('a', { source: 'official', tags: ['Code', 'Docs'] }),
  plugin('b', { installType: 'mcp-server', description: 'Draws Maps' }),
  plugin('c', { source: 'tarvioOfficial', tags: ['Design'] }),
  { id: 'd' } as MarketplaceItem, // from a source that says nothing else
].map(toSearchable)

/**
 * In every row `b` is installed, so the first one gives "acdb" and not "abcd". The word
 * "undefined" finds nothing, because fields that are absent join as empty text.
 */
const lists: [search: string, filter: string, shown: string][] = [
  ['', 'All', 'acdb'],
  ['mAPS', 'All', 'b'],
  ['design', 'All', 'c'],
  ['undefined', 'All', ''],
  ['', 'cat:Official', 'acd'],
  ['', 'cat:Dev', 'a'],
  ['', 'cat:Productivity', 'a'],
  ['', 'cat:MCP Servers', 'b'],
]
test('skills are found by their words and by category; what is installed comes last', () => {
  for (const [search, filter, shown] of lists) {
    const found = filterPlugins(plugins, { search, filter, states: { b: 'installed' } })
    assert.equal(idsOf(found), shown, `${search} ${filter}`)
  }
})

test('an expanded card leaves no gap in its row', () => {
  const cards = [...'abcd'].map((id) => plugin(id))
  // With two columns, `b` at index 1 and `d` at index 3 are on the right and change places with
  // the card before them. `a` and `c` are on the left and stay. `x` is no card, so nothing moves.
  for (const [expanded, order] of Object.entries({ a: 'abcd', b: 'bacd', c: 'abcd', d: 'abdc', x: 'abcd' })) {
    assert.equal(idsOf(arrangeCards(cards, expanded)), order)
  }
})

test('counts are short', () => {
  // 1250 is 1.25 thousands, which rounds to 1.3k. The unit is chosen before rounding, so 999999
  // stays in thousands and reads 1000k.
  const counts = { 0: '0', 999: '999', 1000: '1k', 1250: '1.3k', 9999: '10k', 15500: '16k', 999999: '1000k' }
  for (const [count, text] of Object.entries(counts)) assert.equal(formatCount(Number(count)), text)
  assert.deepEqual([-3, undefined, 2_500_000, 12_345_678].map(formatCount), ['0', '0', '2.5M', '12.3M'])
})

test('a card says each fact once', () => {
  // "sales" differs from "Sales" only in its capital, so the first spelling stands for both.
  // Undefined and empty facts leave no separator behind.
  assert.equal(metaLine('Official', 'Sales', undefined, 'sales', '', 'prep'), 'Official  ·  Sales  ·  prep')
})

test('the user reads what an installation will do', () => {
  const item = { installName: 'x', marketplace: 'Night' }
  const told = (fields: Partial<MarketplaceItem>) => installTargetOf(plugin('x', { ...item, ...fields })).targets[0]
  // The install type decides before `isSkillMd` is looked at, so this item is told as a server
  // although both are set.
  assert.equal(told({ installType: 'mcp-server', isSkillMd: true }), '~/.tarvio/skills/x/config.json')
  assert.equal(told({ installType: 'slash-command' }), '~/.tarvio/commands/x/manifest.json')
  assert.equal(told({ isSkillMd: true }), '~/.claude/skills/x/SKILL.md')
  assert.equal(told({ isSkillMd: false }), 'claude plugin install x@Night')
})

const agent = (id: string, fields: Partial<AgentCatalogEntry> = {}) =>
  ({
    id,
    name: `Agent ${id}`,
    description: '',
    author: '',
    tags: [],
    config: {},
    ...fields,
  }) as unknown as AgentCatalogEntry

test('an agent is imported when nothing is missing, or when the user wants it anyway', async () => {
  const link = new FakePageLink()
  const [mail, other] = [agent('mail', { tags: ['gmail'] }), agent('other', { category: 'Sales' })]
  link.answer('tarvio:agent-marketplace-list', () => ({ entries: [mail, other], error: null }))
  // Blanks around the name and other capitals must not matter: this is still "Agent other", which
  // therefore counts as imported from the start.
  link.answer('dori:list-agents', () => [{ name: ' AGENT other ' }])
  // The test keeps hold of this object and later changes its `errors`. The answer is a function
  // that returns it at each call, so the next validation sees the change.
  const missing = { ok: false, missingConnectors: ['gmail'], errors: [] as string[] }
  link.answer('tarvio:agent-marketplace-validate', () => missing)
  link.answer('tarvio:agent-marketplace-import', () => ({ ok: true, agentId: '1', missingConnectors: [] }))
  const registry = createAgentRegistry(createTarvioBridge(link))
  const { load, handleImport } = registry.getState()
  await load()
  const shown = (search = '') =>
    idsOf(filterAgents(registry.getState().entries, { search, category: 'All' }, registry.getState()))
  assert.deepEqual([shown(), shown(' Gmail ')], ['mailother', 'mail'])
  assert.deepEqual(statusOf(other, registry.getState()), { kind: 'imported', department: 'Existing' })

  await handleImport(mail)
  assert.deepEqual(statusOf(mail, registry.getState()), { kind: 'needs_connectors', missing: ['gmail'] })
  // The connector is still missing here, but errors go before it and are joined into one message.
  missing.errors = ['No name.', 'No role.']
  await handleImport(mail)
  assert.deepEqual(statusOf(mail, registry.getState()), { kind: 'error', message: 'No name. No role.' })
  // The validation would still answer `ok: false`; the third argument carries the import past it.
  // This agent has no category, and its department is "General".
  await handleImport(mail, true)
  assert.deepEqual(statusOf(mail, registry.getState()), { kind: 'imported', department: 'General' })
  // An empty error text must still leave the user with a message.
  link.answer('tarvio:agent-marketplace-import', () => ({ ok: false, error: '' }))
  await handleImport(mail, true)
  assert.deepEqual(statusOf(mail, registry.getState()), { kind: 'error', message: 'Import failed.' })
})
