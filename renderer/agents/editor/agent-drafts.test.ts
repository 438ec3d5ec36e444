/*
 * Checks what a save of an agent's drafts sends and which drafts are left afterwards. A table
 * covers changesOf alone; the other tests go through a store from openEditor, whose fake main
 * process merges each accepted patch into its one agent. Since findAgent reads that same agent,
 * the store sees the result as it would after a refresh. Tests replace the answer or change the
 * agent between steps to play what others do meanwhile.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { type AgentDraft, changesOf, createAgentDrafts } from './agent-drafts.ts'
import type { FrequencyValue } from './triggers/run-triggers.ts'

const webhook = { id: 'w', type: 'webhook', enabled: true, config: {} }
const stored = (fields: Partial<AgentStatusRow>) =>
  ({ id: 'a', name: 'Ann', role: 'Writes', model: 'gpt-5.4', triggers: [], ...fields }) as unknown as AgentStatusRow
const daily: FrequencyValue = { mode: 'on_schedule', schedule: '0 9 * * *', upstreamAgentIds: [] }

/** The main process has one agent, and stores what it is sent unless it is told otherwise. */
function openEditor(first: Partial<AgentStatusRow> = {}) {
  // Replaced as a whole on each change, so findAgent has to read the variable anew at each call.
  let agent = stored({ promptToFollow: 'Write', ...first })
  const sent: object[] = []
  // A test may swap answer to refuse or delay a save, and set adjusted to what the main process
  // stores in place of what it was sent.
  const main = { answer: async (): Promise<unknown> => ({ success: true }), adjusted: {} }
  const useDrafts = createAgentDrafts({
    bridge: {
      updateAgent: async (_id, patch) => {
        sent.push(patch)
        const answer = (await main.answer()) as { success: true; changed: string[] }
        // The order matters: the patch goes over the old agent, and adjusted over both. A refused
        // patch changes nothing, yet stays in sent.
        if (answer.success) agent = { ...agent, ...patch, ...main.adjusted } as AgentStatusRow
        return answer
      },
      customApiList: async () => [],
      selectDirectory: async () => '/home/ada/site',
    },
    findAgent: () => agent,
    refreshAgents: async () => {},
  })
  const change = (fields: Partial<AgentStatusRow>) => {
    agent = { ...agent, ...fields }
  }
  const { edit, changeFrequency, saveAgentProperties } = useDrafts.getState()
  return {
    store: useDrafts,
    main,
    sent,
    change,
    edit: (draft: AgentDraft) => edit('a', draft),
    schedule: (value: FrequencyValue) => changeFrequency('a', value),
    save: () => saveAgentProperties('a'),
    draft: () => useDrafts.getState().drafts['a'],
  }
}

/**
 * A blank name is never sent, and others are trimmed. Choosing the same model still sends a patch
 * if its adapter differs, as with gpt-5.4. A missing prompt is made from role and goal, "Writes"
 * and " Sell " giving two paragraphs, but an empty prompt counts as written and stays. An empty
 * folder is sent only if one was set.
 */
const drafts = [
  { draft: {}, patch: {} },
  { draft: { name: ' ' }, patch: {} },
  { draft: { name: ' Bea ', workingDirectory: '' }, patch: { name: 'Bea' } },
  { draft: { model: 'claude-opus-4-7' }, patch: { model: 'claude-opus-4-7', adapterType: 'claude_local' } },
  {
    agent: { adapterType: 'openai_inprocess' },
    draft: { model: 'gpt-5.4' }, // on a plan from now on
    patch: { model: 'gpt-5.4', adapterType: 'codex_local' },
  },
  { agent: { adapterType: 'openai_inprocess', model: 'gpt-4o' }, draft: { model: 'gpt-4o' }, patch: {} }, // back to its own
  { draft: { model: 'qwen3.5:cloud' }, patch: { model: 'qwen3.5:cloud' } },
  { agent: { promptToFollow: undefined, goal: ' Sell ' }, draft: {}, patch: { promptToFollow: 'Writes\n\nSell' } },
  { agent: { promptToFollow: '' }, draft: {}, patch: {} },
  { agent: { workingDirectory: '/srv' }, draft: { workingDirectory: '' }, patch: { workingDirectory: '' } },
]

test('a save sends what differs from the agent', () => {
  for (const { agent = {}, draft, patch } of drafts) {
    assert.deepEqual(changesOf(stored({ promptToFollow: 'Write', ...agent } as AgentStatusRow), draft), patch)
  }
})

test('what is saved does not overwrite what others change later, and what was typed meanwhile stays', async () => {
  const editor = openEditor()
  editor.edit({ name: 'Bea', promptToFollow: 'Write more' })
  // Types into the prompt while the save is under way, so the draft no longer equals what was
  // sent.
  editor.main.answer = async () => {
    editor.edit({ promptToFollow: 'Write even more' })
    return { success: true }
  }
  await editor.save()
  // The name is gone because the agent now has it; the newer prompt is kept for the next save.
  assert.deepEqual(editor.draft(), { promptToFollow: 'Write even more' })
  editor.change({ name: 'Cleo' })
  await editor.save()
  // No name in this patch, so the Cleo that came from elsewhere survives.
  assert.deepEqual(editor.sent.at(-1), { promptToFollow: 'Write even more' })
  editor.edit({ name: 'Cleo' }) // typed and taken back
  await editor.save()
  // The draft equals the stored name, so the patch is empty: the draft is dropped without a third
  // call.
  assert.deepEqual([editor.draft(), editor.sent.length], [{}, 2])
})

test('a schedule that waited for hours takes no trigger away that was added meanwhile', async () => {
  const editor = openEditor()
  editor.schedule(daily)
  editor.change({ triggers: [webhook] })
  await editor.save()
  // The draft was made when there were no triggers, but the list is taken from the agent at the
  // time of the save, so the webhook is in it.
  assert.deepEqual(editor.sent, [{ schedule: '0 9 * * *', triggers: [webhook], frequencyMode: 'on_schedule' }])
  assert.deepEqual(editor.draft(), {})
  editor.schedule({ ...daily, schedule: '' })
  await editor.save()
  assert.partialDeepStrictEqual(editor.sent.at(-1), { frequencyMode: 'on_schedule' }) // stays as it was chosen
})

test('a choice that the main process has adjusted stays the choice of the user', async () => {
  const editor = openEditor()
  editor.edit({ model: 'gemini-3-flash-preview', name: 'Bea' })
  // The agent ends up with another model than the draft names. Only drafts that match the stored
  // value are dropped, so the model stays and the name goes.
  editor.main.adjusted = { model: 'gemini-2.5-flash' }
  await editor.save()
  assert.deepEqual(editor.draft(), { model: 'gemini-3-flash-preview' })
})

test('a refused save says why and keeps the drafts', async () => {
  const editor = openEditor()
  editor.edit({ name: 'Bea' })
  // A reason given is told as it is, a missing one is replaced by a general text, and a rejected
  // call is told after "Failed:". Each ends the save before any draft is dropped, so the next
  // round can send the same name again.
  const failures = [
    { answer: async () => ({ success: false, error: 'Name taken' }), told: 'Name taken' },
    { answer: async () => ({ success: false }), told: 'Failed to update agent' },
    { answer: () => Promise.reject(new Error('no main process')), told: 'Failed: no main process' },
  ]
  for (const { answer, told } of failures) {
    editor.main.answer = answer
    await editor.save()
    assert.equal(editor.store.getState().errors['a'], told)
  }
  assert.deepEqual(editor.draft(), { name: 'Bea' })
})
