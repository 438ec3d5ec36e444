/*
 * Tests the actions store without a window or a main process, and the texts made from an exported
 * agent. The bridge is faked with just the calls a test needs, and the other dependencies write
 * into one list of events. Comparing that list checks both what happened and in which order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentSpec } from '../../../window-bridge/agent-specs.ts'
import { createAgentActions } from './agent-actions.ts'
import { exportFileName, shareSnippet } from './exported-agent.ts'

const spec = (name: string) => ({ format: 'tarvio-agent-v1', name, role: 'Finds things' }) as AgentSpec
const ann = { id: 'a', name: 'Ann' }

function openActions(bridge: Partial<Parameters<typeof createAgentActions>[0]['bridge']>) {
  const events: string[] = []
  const log = (event: string) => async () => void events.push(event)
  const useActions = createAgentActions({
    bridge: bridge as Parameters<typeof createAgentActions>[0]['bridge'],
    // The clipboard refuses in all these tests, so a copy takes the path of failure.
    writeClipboard: () => Promise.reject(new Error('refused')),
    refreshAgents: log('agents'),
    refreshChart: log('chart'),
    closeDrawerOf: (agentId) => events.push(`closed ${agentId}`),
    tell: (_kind, text) => events.push(text),
  })
  return { store: useActions, events }
}

test('a failed deletion says so, and all stays open', async () => {
  // Kept in a variable so that the same store can meet a failure first and a success afterwards.
  let answer = () => Promise.reject(new Error('no main process'))
  const { store, events } = openActions({ deleteAgent: () => answer() })
  store.getState().askToDelete(ann)
  await store.getState().confirmDeleteAgent()
  // `splice(0)` also empties the list, so the check at the end sees only the events of the second
  // try.
  assert.deepEqual([events.splice(0), store.getState().deleting], [['no main process'], ann])
  answer = async () => ({ success: true }) as never
  await store.getState().confirmDeleteAgent()
  assert.deepEqual([events, store.getState().deleting], [['agents', 'closed a', 'Ann deleted forever'], null])
})

test('a moved agent leaves its drawer; a refused one keeps it', async () => {
  // Taken one per call. The empty error of the first makes the store fall back on its own text,
  // "Move failed".
  const answers = [{ success: false, error: '' }, { success: true }]
  const { store, events } = openActions({ moveAgentToOrg: async () => answers.shift() as never })
  const org = { id: 'o', name: 'Shop', createdAt: 1 }
  await store.getState().moveAgentToOrg(ann, org)
  await store.getState().moveAgentToOrg(ann, org)
  // The refused move adds nothing but its notice: no drawer is closed and nothing is refreshed.
  assert.deepEqual(events, ['Move failed', 'Moved Ann to Shop', 'closed a', 'agents', 'chart'])
})

test('an agent leaves as a file, and as a snippet for others', async () => {
  // Each run of other characters becomes one dash, and dashes at the ends go. In "Café Bot" the é
  // and the space form one run, hence `caf-bot`.
  const names = { 'Sales Lead (EU)!': 'sales-lead-eu', 'Café Bot': 'caf-bot', 部署: '' }
  for (const [name, file] of Object.entries(names))
    assert.equal(exportFileName(spec(name)), `${file}.tarvio-agent.json`)
  const snippet = shareSnippet(spec('Scout'))
  assert.match(snippet, /^# Shared agent: Scout\n\nPaste this .*\n\n```json\n\{\n {2}"format"[\s\S]*\n\}\n```\n$/)
  const { store, events } = openActions({ exportAgent: async () => ({ ok: true, config: spec('Scout') }) })
  await store.getState().openExportModal(ann)
  await store.getState().copyExportToClipboard()
  // A successful export opens its dialog without a notice, so the failed copy is the only event.
  assert.deepEqual(events, ['Copy failed — select and copy manually'])
})
