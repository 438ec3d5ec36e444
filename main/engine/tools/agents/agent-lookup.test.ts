/*
 * Runs a table of requests against a fixed list of agents and compares the id that AgentLookup
 * settles on. Each row becomes a test of its own, with a new lookup. The rows cover the steps from
 * an id through the exact name to a part of a name, and the cases where nobody may be chosen.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentConfig } from '../../../agents/agent-config.ts'
import { AgentLookup } from './agent-lookup.ts'

/**
 * The order matters: with no active organisation the first of two equal names wins, so "ann" means
 * the one in default-org.
 */
const agents = [
  ['ann', 'Ann', 'default-org'],
  ['mail-1', 'Mail  Sorter', 'default-org'],
  ['news', 'News Assistant', 'default-org'],
  ['ann-2', 'Ann', 'second'],
  ['mail-2', 'Mail Reader', 'second'],
  ['ada', 'Ada', 'second'],
  ['ana', 'Ana', 'second'],
  ['ming', '小明', 'second'],
].map(([id, name, orgId]) => ({ config: { id, name, orgId } as AgentConfig }))

const lookups = [
  { args: { agent_name: 'ann' }, found: 'ann' },
  { args: { agent_name: 'ann' }, activeOrgId: 'second', found: 'ann-2' },
  { args: { agent_name: ' mail sorter' }, found: 'mail-1' },
  { args: { agent_name: 'News bot' }, found: 'news' },
  { args: { agent_name: 'the news assistant' }, found: 'news' },
  { args: { agent_name: 'mail' }, found: null }, // two have it
  { args: { agent_name: 'Reader' }, found: 'mail-2' },
  { args: { agent_name: 'Reader' }, wholeName: true, found: null },
  { args: { agent_name: 'Ada, the poet' }, found: 'ada' },
  { args: { agent_name: 'Canada News' }, found: null },
  { args: { agent_name: 'Mañana' }, found: null },
  { args: { agent_name: '请小明' }, found: 'ming' },
  { args: { agent_name: 'Agent' }, found: null },
  { args: { agent_name: ' ' }, found: null },
  { args: { agent_id: 'gone', agent_name: 'Ann' }, found: null },
  { args: { agent_id: '', agent_name: 'Ann' }, found: 'ann' },
]

// What is left of a row, such as wholeName, goes to resolveAgentId as its options.
for (const { args, activeOrgId = null, found, ...options } of lookups) {
  test(`${JSON.stringify(args)} means ${found ?? 'nobody'}${activeOrgId ? ` in ${activeOrgId}` : ''}`, () => {
    const lookup = new AgentLookup({ agentManager: { agents }, getActiveOrgId: () => activeOrgId })
    assert.equal(lookup.resolveAgentId(args, options), found)
  })
}
