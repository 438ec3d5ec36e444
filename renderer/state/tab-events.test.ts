import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import type { TabHealth } from '../../window-bridge/chat.ts'
import { beginRun, completeRun, openOverlay, say, settled } from './session/session-fixture.ts'
import { followTabHealth } from './tab-health.ts'

test('text comes once a frame, and before whatever follows it in its tab', async () => {
  const overlay = openOverlay({ 'tarvio:create-tab': { tabId: 'other' } })
  const first = overlay.tab().id
  await overlay.store.getState().createTab()
  const push = (tabId: string, ...events: unknown[]) => {
    for (const event of events) overlay.link.push('tarvio:event', tabId, event)
  }
  const textOf = (tabId: string) => {
    overlay.store.getState().selectTab(tabId)
    return overlay.shown()
  }
  let changes = 0
  push('other', beginRun, say('Hel'), say('lo'), say(' world'))
  push(first, beginRun, say('Done'), { type: 'tool_call', toolName: 'Bash', toolId: '1', index: 0 })
  assert.deepEqual(textOf(first), ['assistant: Done', 'Bash: '])
  assert.deepEqual(textOf('other'), [])
  overlay.store.subscribe(() => changes++)
  overlay.drawFrame()
  push('other', say('!'), say('!'))
  changes = 0
  overlay.drawFrame()
  assert.equal(changes, 1)
  assert.deepEqual(textOf('other'), ['assistant: Hello world!!'])
  push('other', say(' Bye.'), completeRun)
  assert.deepEqual([textOf('other'), overlay.tab().status], [['assistant: Hello world!! Bye.'], 'completed'])
})

const healths: { rule: string; chatMode: 'chat' | 'codex'; health: Partial<TabHealth>; status: string }[] = [
  { rule: 'is still at work', chatMode: 'chat', health: { status: 'idle', alive: true }, status: 'running' },
  { rule: 'has ended', chatMode: 'chat', health: { status: 'completed', alive: false }, status: 'completed' },
  { rule: 'has failed', chatMode: 'chat', health: { status: 'failed', alive: false }, status: 'failed' },
  { rule: 'knows nothing of it', chatMode: 'codex', health: { status: 'idle', alive: false }, status: 'running' },
]
for (const { rule, chatMode, health, status } of healths) {
  test(`a busy ${chatMode} tab is ${status} when the engine ${rule}`, async () => {
    mock.timers.enable({ apis: ['setInterval'] })
    const overlay = openOverlay()
    const stop = followTabHealth(overlay.tarvio, overlay.store)
    try {
      overlay.store.getState().setChatMode(chatMode)
      await overlay.store.getState().sendMessage('Hello')
      overlay.report(beginRun)
      overlay.link.answer('tarvio:tab-health', () => ({
        tabs: [{ tabId: overlay.tab().id, ...health }],
        queueDepth: 0,
      }))
      mock.timers.tick(1500)
      await settled()
      assert.equal(overlay.tab().status, status)
    } finally {
      stop()
      mock.timers.reset()
    }
  })
}
