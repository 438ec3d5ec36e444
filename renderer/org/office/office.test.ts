/*
 * Checks the exchange with the office scene without a browser or a running server. The first two
 * tests cover the messages in both directions: what is told of the agents, and how the scene's
 * reports are cleaned. The last drives the server store through a changing status and compares its
 * state and load count after each check.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { agentsMessage, normalizeInventory, normalizeSelection } from './scene-messages.ts'
import { createSceneServer } from './scene-server.ts'

test('the scene learns what each agent does, in few words', () => {
  const tell = (agent: Partial<AgentStatusRow>) =>
    agentsMessage([{ id: 'a', name: 'Ann', ...agent } as AgentStatusRow], () => 'nova').agents[0]
  const ann = { id: 'a', name: 'Ann', sprite: 'nova' }
  assert.deepEqual(tell({ status: 'running', lastOutput: '' }), { ...ann, state: 'working', task: null })
  // 200 characters are cut to 80, and the empty output above becomes null.
  assert.deepEqual(tell({ status: 'paused', lastOutput: 'x'.repeat(200) }), {
    ...ann,
    state: 'idle',
    task: 'x'.repeat(80),
  })
  assert.equal(tell({ status: 'pending_approval' })?.state, 'sleeping')
  // A running `runState` outweighs the idle status.
  assert.equal(tell({ status: 'idle', runState: 'running' })?.state, 'working')
})

test('of what the scene tells, only what can be drawn is taken over', () => {
  const inventory = {
    props: ['lamp', { id: 'sofa', src: 'data:' }, { src: 'x' }, null],
    tiles: 'none',
    citizens: [{ id: 'a', name: 'Ann', state: { html: 1 } }, { id: 'b' }],
    behavior: [{ anchorName: 'seat', anchorType: 'work' }, {}],
  }
  // Entries without an id or a name are dropped, a bare string becomes an object with that id, and
  // a state that isn't text is left out.
  const cleaned = {
    props: [{ id: 'lamp' }, { id: 'sofa', src: 'data:' }],
    tiles: [],
    citizens: [{ id: 'a', name: 'Ann' }],
    behavior: [{ anchorName: 'seat', anchorType: 'work' }],
  }
  assert.deepEqual(normalizeInventory(inventory), cleaned)
  // The lists may also come wrapped in `inventory`, with the same result.
  assert.deepEqual(normalizeInventory({ inventory }), cleaned)
  // `toString` is inherited by every object, so a plain key lookup would take it for a tab.
  const selection = {
    activeTab: 'toString',
    propIds: ['a', 1],
    tileId: 7,
    anchor: { pieceId: 'p', anchorName: 'seat' },
  }
  assert.deepEqual(normalizeSelection(selection), {
    activeTab: 'props',
    propIds: ['a'],
    tileId: null,
    citizenId: null,
    anchor: { pieceId: 'p', anchorName: 'seat' },
  })
  assert.equal(normalizeSelection(null).anchor, null)
})

test('a scene that starts after its page is loaded then, and one that was away for a moment stays as it is', async () => {
  let status = 0
  let isForeign = false
  const useServer = createSceneServer(
    async () => {
      // 0 stands for a refused connection, and `Response` would reject it as a status.
      if (!status) throw new TypeError('refused')
      return new Response('', { status })
    },
    async () => isForeign,
  )
  const checked = async (next: number) => {
    status = next
    await useServer.getState().check()
    return [useServer.getState().status, useServer.getState().loads]
  }
  useServer.getState().frameLoaded() // with an error
  assert.deepEqual(await checked(0), ['offline', 0])
  assert.deepEqual(await checked(404), ['offline', 0])
  assert.deepEqual(await checked(200), ['online', 1])
  assert.deepEqual(await checked(0), ['offline', 1])
  // The count stays at 1 after the outage, so the frame keeps its page; only `reload` raises it to
  // 2.
  assert.deepEqual(await checked(200), ['online', 1])
  await useServer.getState().reload()
  assert.equal(useServer.getState().loads, 2)
  // Even an answer of 200 counts as offline once the second function says true.
  isForeign = true
  assert.deepEqual(await checked(200), ['offline', 2])
})
