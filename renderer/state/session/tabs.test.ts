import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { activeTab } from '../session-selectors.ts'
import { makeLocalTab } from '../session-tab.ts'
import { openOverlay, settled } from './session-fixture.ts'

const closings = [
  { open: ['a', 'b', 'c'], active: 'b', closed: 'b', next: 'c' },
  { open: ['a', 'b', 'c'], active: 'c', closed: 'c', next: 'b' },
  { open: ['a', 'b', 'c'], active: 'a', closed: 'c', next: 'a' },
]
for (const { open, active, closed, next } of closings) {
  test(`closing ${closed} of ${open}, with ${active} active, shows ${next}`, () => {
    const { store } = openOverlay()
    store.setState({ tabs: open.map((id) => makeLocalTab({ id })), activeTabId: active })
    store.getState().closeTab(closed)
    assert.equal(store.getState().activeTabId, next)
  })
}

test('the last tab makes room for a new one', () => {
  const { store, tab } = openOverlay()
  const closed = tab().id
  store.getState().closeTab(closed)
  assert.notEqual(tab().id, closed)
  assert.partialDeepStrictEqual(tab(), { title: 'New Tab', workingDirectory: '~', messages: [] })
})

test('the first tab is given to the main process, but not while it is in use', async () => {
  const start = { version: '1', auth: {}, mcpServers: [], projectPath: '/', homePath: '/home/ada', ghostMode: false }
  const answers = { 'tarvio:start': start, 'tarvio:create-tab': { tabId: 'registered' } }
  const fresh = openOverlay(answers)
  await fresh.store.getState().registerFirstTab()
  assert.partialDeepStrictEqual(fresh.tab(), { id: 'registered', workingDirectory: '/home/ada' })

  const used = openOverlay(answers)
  const registering = used.store.getState().registerFirstTab()
  await used.store.getState().sendMessage('Hello')
  await registering
  assert.notEqual(used.tab().id, 'registered')
})

test('each tab brings back its mode and its model', async () => {
  const { store, tab } = openOverlay({ 'tarvio:create-tab': { tabId: 'other' } })
  const { createTab, selectTab, setChatMode, setPreferredModel } = store.getState()
  const first = tab().id
  setPreferredModel('gpt-5.4')
  await createTab()
  setPreferredModel(null)
  setChatMode('codex')
  selectTab(first)
  assert.partialDeepStrictEqual(store.getState(), { chatMode: 'codex', preferredModel: 'gpt-5.4' })
  setChatMode('chat')
  selectTab('other')
  assert.partialDeepStrictEqual(store.getState(), { chatMode: 'codex', preferredModel: null })
})

test('an empty tab shows its stored conversation, unless the user has begun to write', async () => {
  const stored = [
    { id: 'm1', role: 'user', content: 'Earlier', timestamp: 1 },
    { id: 'm2', role: 'tool', content: '', timestamp: 2, toolName: 'Bash', toolStatus: 'running' },
  ]
  const overlay = openOverlay({ 'tarvio:chat-get-messages': stored })
  const [first, second] = [makeLocalTab({ id: 'first' }), makeLocalTab({ id: 'second' })]
  overlay.store.setState({ tabs: [first, second], activeTabId: 'first' })
  overlay.store.getState().selectTab('second')
  overlay.store.getState().selectTab('first')
  overlay.store.getState().selectTab('first')
  await overlay.store.getState().sendMessage('New')
  await wait(120)
  await settled()
  assert.deepEqual(overlay.shown(), ['user: New'])
  assert.deepEqual(overlay.sentOn('tarvio:chat-get-messages').length, 2)
  overlay.store.getState().selectTab('second')
  assert.deepEqual(overlay.shown(), ['user: Earlier', 'Bash: '])
  assert.equal(overlay.tab().messages[1]?.toolStatus, 'completed')
})

test('a reopened conversation is the stored one, and the next prompt tells the backend of it', async () => {
  const overlay = openOverlay({
    'tarvio:restore-session': true,
    'tarvio:load-session': [{ role: 'user', content: 'From the session file', timestamp: 1 }],
    'tarvio:chat-get-messages': [
      {
        id: 'm1',
        role: 'user',
        content: '[Recovered prior conversation]\n\n[Current message:]\nWho was he?',
        timestamp: 1,
      },
      { id: 'm2', role: 'assistant', content: 'A painter.', timestamp: 2 },
    ],
  })
  const { resumeSession, sendMessage } = overlay.store.getState()
  assert.equal(await resumeSession('talk', 'Painters'), 'talk')
  await resumeSession('talk', 'Painters')
  assert.equal(overlay.store.getState().tabs.length, 2)
  assert.partialDeepStrictEqual(activeTab(overlay.store.getState()), { id: 'talk', claudeSessionId: 'talk' })
  await sendMessage('When?')
  const [request] = overlay.sentOn('tarvio:prompt')[0] as [{ options: { prompt: string } }]
  assert.match(
    request.options.prompt,
    /^\[Recovered.*\]\nUser: Who was he\?\nAssistant: A painter\.\n\n\[Current message:\]\nWhen\?$/,
  )
  const saved = overlay
    .sentOn('tarvio:chat-save-message')
    .map(([, message]) => (message as { content: string }).content)
  assert.deepEqual(saved, ['When?'])
})

test('one panel is open at a time, and the embedded browser does not stay above it', () => {
  const overlay = openOverlay({ 'tarvio:eb-hide': undefined })
  const { openBrowserPanelForRun, toggleMarketplace, toggleExpanded } = overlay.store.getState()
  toggleExpanded()
  openBrowserPanelForRun('agent', 'Ada', 'run')
  toggleMarketplace()
  assert.equal(overlay.sentOn('tarvio:eb-hide').length, 1)
  assert.partialDeepStrictEqual(overlay.store.getState(), {
    marketplaceOpen: true,
    browserPanelOpen: false,
    browserPanelInitialRunId: null,
    isExpanded: false,
  })
})
