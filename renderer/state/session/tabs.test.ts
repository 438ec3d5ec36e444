/*
 * Follows tabs through their life in the session store: closing, clearing, switching, reopening a
 * stored conversation and picking up a run after the page was loaded anew. Most tests script what
 * the main process has stored or still runs, act through the store and then compare the shown
 * messages with the requests that were sent. A reload is played by a second overlay, or by one
 * whose answers already tell of a running tab. Order matters throughout, as events and stored
 * messages may arrive after the user has moved on.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { NormalizedEvent, ShownEnd } from '../../../window-bridge/chat.ts'
import { makeLocalTab } from '../session-tab.ts'
import { beginRun, completeRun, openOverlay, say, settled } from './session-fixture.ts'

/**
 * The right neighbour follows a closed active tab, and the left one where there is none to the
 * right. Closing another tab leaves the active one alone.
 */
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

test('the first tab begins in the home folder and stays the same tab once the main process serves it', async () => {
  // The project path differs from the home path, so the test can tell which of them the tab took.
  const start = { version: '1', auth: {}, mcpServers: [], projectPath: '/', homePath: '/home/ada', ghostMode: false }
  const { store, tab, sentOn } = openOverlay({ 'tarvio:start': start })
  const { id } = tab()
  await store.getState().registerFirstTab()
  assert.partialDeepStrictEqual(tab(), { id, workingDirectory: '/home/ada' })
  // Exactly one session, under the id the page gave the tab before the main process knew of it.
  assert.deepEqual(sentOn('tarvio:create-session'), [[id]])
})

test('a conversation that is cleared in the middle of an answer stays empty, is stored whole and can begin anew', async () => {
  const overlay = openOverlay()
  const { sendMessage, clearTab, addSystemMessage } = overlay.store.getState()
  await sendMessage('Tell a story')
  overlay.report(beginRun, say('Once '), say('upon'))
  clearTab()
  addSystemMessage('Conversation cleared.')
  // The end of the cancelled run arrives after the clearing. It must neither add a note nor leave
  // the tab busy.
  const cancelled = { type: 'error' as const, message: 'Cancelled', isError: false }
  overlay.report(say(' a time'), cancelled)
  assert.deepEqual(overlay.shown(), ['system: Conversation cleared.'])
  assert.equal(overlay.tab().status, 'idle')
  // The last save holds both chunks from before the clearing, and not ' a time', which came too
  // late.
  assert.partialDeepStrictEqual(overlay.sentOn('tarvio:chat-save-message').at(-1)?.[1], { content: 'Once upon' })

  await sendMessage('A poem')
  overlay.report(beginRun, say('Roses'), completeRun)
  assert.deepEqual(overlay.shown().slice(1), ['user: A poem', 'assistant: Roses'])
  // Clearing removed the earlier prompt, so this one counts as the first and gives the title: 'A
  // poem' without its article.
  assert.equal(overlay.tab().title, 'poem')

  await sendMessage('Another')
  clearTab()
  // The run reports its start only after the clearing. Taken at its word, it would leave the tab
  // running for good, as no end follows.
  overlay.report(beginRun) // was under way, and nothing follows it
  assert.equal(overlay.tab().status, 'idle')
})

test('a coding CLI works on after a reload, and not for a conversation that was cleared or got another folder', async () => {
  const overlay = openOverlay({ 'tarvio:stop-tab': true })
  const { setChatMode, sendMessage, clearTab, setBaseDirectory } = overlay.store.getState()
  setChatMode('code')
  // Nothing has been asked yet, so this clearing must not stop anything; the single stop expected
  // below proves it.
  clearTab()
  await sendMessage('Delete all')
  clearTab()
  assert.deepEqual(overlay.sentOn('tarvio:stop-tab'), [[overlay.tab().id]])
  // A late end of the stopped run must not bring its conversation back.
  overlay.report(completeRun)
  assert.partialDeepStrictEqual(overlay.tab(), { status: 'idle', messages: [] })
  setBaseDirectory('/work')
  await sendMessage('Delete all')
  setBaseDirectory('/play')
  // Just one stop more: '/work' was set with nothing under way, '/play' after a prompt.
  assert.equal(overlay.sentOn('tarvio:stop-tab').length, 2)

  // The second overlay is the page after a reload. The CLI is alive though no request id is known,
  // which is enough for the tab to count as at work.
  const reloaded = openOverlay({
    'tarvio:stop-tab': true,
    'tarvio:tab-health': { tabs: [{ tabId: 'talk', alive: true, activeRequestId: null, claudeSessionId: 'file' }] },
    'tarvio:chat-get-conversation': { id: 'talk', title: 'Files' },
    'tarvio:chat-get-messages': [{ id: 'm1', role: 'user', content: 'Delete all', timestamp: 1 }],
    'tarvio:load-session': [],
  })
  await reloaded.store.getState().reopenRunning()
  reloaded.store.getState().setChatMode('code') // as the page does by default
  assert.deepEqual(reloaded.sentOn('dori:claude-code-start'), [], 'a start in another folder would end the run')
  reloaded.store.getState().clearTab()
  // The stop goes out under the id of the conversation, although this page never sent the prompt
  // itself.
  assert.deepEqual(reloaded.sentOn('tarvio:stop-tab'), [['talk']])
})

test('a tab goes on with the model that it has asked, also one that was chosen in another tab', async () => {
  const { store, tab } = openOverlay({ 'tarvio:create-tab': { tabId: 'other' } })
  const { createTab, selectTab, sendMessage, setPreferredModel } = store.getState()
  const first = tab().id
  // Chosen while the first tab is active, but asked in the other. Sending writes the model into
  // the tab that asks, so it is found there on the way back.
  setPreferredModel('gpt-5.4')
  await createTab()
  await sendMessage('Hello')
  selectTab(first)
  selectTab('other')
  assert.equal(store.getState().preferredModel, 'gpt-5.4')
})

test('no tab asks a model that was deleted', async () => {
  const { store, tab } = openOverlay({ 'tarvio:create-tab': { tabId: 'other' } })
  const { createTab, selectTab, setPreferredModel, forgetModel } = store.getState()
  const first = tab().id
  setPreferredModel('qwen3:8b')
  await createTab()
  forgetModel('qwen3:8b')
  // The model has to go from the current choice and also from what the first tab remembers, or
  // selecting that tab would bring it back.
  assert.equal(store.getState().preferredModel, null)
  selectTab(first)
  assert.equal(store.getState().preferredModel, null)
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
  // The first tab has not picked a mode so far, so 'codex' stays in force while its own model
  // returns. Only once it picks 'chat' do the two tabs differ.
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
  // Three selections of two tabs in a row, which may lead to no more than two loads.
  overlay.store.getState().selectTab('second')
  overlay.store.getState().selectTab('first')
  overlay.store.getState().selectTab('first')
  await overlay.store.getState().sendMessage('New')
  await wait(120)
  await settled()
  // The stored messages arrive after the user has written, and must not push 'New' aside or mix
  // with it.
  assert.deepEqual(overlay.shown(), ['user: New'])
  assert.deepEqual(overlay.sentOn('tarvio:chat-get-messages').length, 2)
  overlay.store.getState().selectTab('second')
  const interrupted = 'system: Interrupted before the answer was complete.'
  // The stored conversation ends with a tool that was still running. It is shown as completed, and
  // a note tells that the answer broke off.
  assert.deepEqual(overlay.shown(), ['user: Earlier', 'Bash: ', interrupted])
  assert.equal(overlay.tab().messages[1]?.toolStatus, 'completed')
})

test('a reopened conversation is the stored one, and the next prompt tells the backend of it where that has lost it', async () => {
  const overlay = openOverlay({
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
  // Reopening what is open already only returns to it: the two tabs are the one from the start and
  // 'talk'.
  await resumeSession('talk', 'Painters')
  assert.equal(overlay.store.getState().tabs.length, 2)
  // Digs the text out of the latest prompt request, as the backend receives it.
  const asked = () => (overlay.sentOn('tarvio:prompt').at(-1) as [{ options: { prompt: string } }])[0].options.prompt
  await sendMessage('When?')
  // The backend has no session, so the history travels with the prompt. The stored question
  // carried such a wrapper itself, and only 'Who was he?' of it may be passed on.
  assert.match(
    asked(),
    /^\[Recovered[^\n]*\]\nUser: \[Sent on [^\n]{15}\] Who was he\?\nAssistant: A painter\.\n\n\[Current message:\]\n.*When\?$/s,
  )
  const saved = overlay
    .sentOn('tarvio:chat-save-message')
    .map(([, message]) => (message as { content: string }).content)
  // Neither the reopened messages nor the added history are saved again, just what the user typed.
  assert.deepEqual(saved, ['When?'])

  // Here the main process still has the session. It is told how the shown conversation ends, so
  // that it can compare before it says yes.
  overlay.link.answer('tarvio:restore-session', (asked) => {
    assert.partialDeepStrictEqual(asked, { shown: { lastPrompt: 'm1/0', lastAnswer: 'A painter.' } })
    return true
  })
  await resumeSession('remembered', 'Painters')
  assert.partialDeepStrictEqual(overlay.tab(), { id: 'remembered', claudeSessionId: 'remembered' })
  await sendMessage('Where?')
  // With the session restored, the prompt goes out bare; a history would tell the backend
  // everything twice.
  assert.equal(asked(), 'Where?')
})

test('a reopened conversation brings the backend nothing back that the user has cleared', async () => {
  const overlay = openOverlay({
    'tarvio:chat-get-messages': [
      { id: 'm1', role: 'user', content: 'My secret', timestamp: 1 },
      { id: 'm2', role: 'system', content: 'Conversation cleared.', timestamp: 2 },
    ],
  })
  // Agrees only if the page still names the cleared prompt as the last one. The null session below
  // shows that it does not.
  overlay.link.answer('tarvio:restore-session', (asked) => {
    return (asked as { shown: ShownEnd }).shown.lastPrompt === 'm1/0' // as the engine knows it
  })
  await overlay.store.getState().resumeSession('talk', 'Secrets')
  assert.equal(overlay.tab().claudeSessionId, null)
  await overlay.store.getState().sendMessage('New')
  // The history is left out too, so 'My secret' reaches the backend by neither way.
  assert.partialDeepStrictEqual(overlay.sentOn('tarvio:prompt'), [[{ options: { prompt: 'New' } }]])
})

test('a long conversation opens with its latest messages, and the others join those that have come since', async (t) => {
  // Only `setTimeout` is mocked. `settled` relies on `setImmediate`, which has to go on working.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const overlay = openOverlay()
  const stored = Array.from({ length: 300 }, (_, at) => ({
    id: `${at}`,
    role: 'assistant',
    content: '',
    timestamp: at,
  }))
  const all = Promise.withResolvers<unknown>()
  // A request with a limit gets the last 150 of 300 at once. The one for everything stays open
  // until the test resolves it.
  overlay.link.answer('tarvio:chat-get-messages', (_id, latest) => (latest ? stored.slice(-150) : all.promise))
  await overlay.store.getState().resumeSession('talk', 'Long')
  assert.equal(overlay.tab().messages.length, 150)
  await overlay.store.getState().sendMessage('New')
  const [prompt] = overlay.tab().messages.slice(-1)
  t.mock.timers.tick(100)
  // By now the new prompt is in the store as well as in the tab. The joined list must hold it
  // once, which makes 301 messages.
  all.resolve([...stored, prompt])
  await settled()
  assert.deepEqual(
    overlay.tab().messages.map(({ id }) => id),
    [...stored, prompt!].map(({ id }) => id),
  )
})

test('a reopened conversation tells of an answer that was cut off, and only of that', async () => {
  const overlay = openOverlay()
  await overlay.store.getState().sendMessage('Tell a story')
  // Rebuilds the table from the saves: a later save of the same id replaces the earlier one.
  const storedNow = () =>
    Object.values(
      Object.fromEntries(
        overlay.sentOn('tarvio:chat-save-message').map(([, message]) => [(message as { id: string }).id, message]),
      ),
    )
  const reopen = async () => {
    const later = openOverlay({ 'tarvio:chat-get-messages': storedNow() })
    await later.store.getState().resumeSession('talk', 'Story')
    return later.shown().slice(1)
  }
  const interrupted = 'system: Interrupted before the answer was complete.'
  assert.deepEqual(await reopen(), [interrupted])
  overlay.report(beginRun, say('Once upon'))
  // A growing answer is not stored with each chunk, so the test gives it time; what is reopened is
  // only what was saved by then.
  await wait(450)
  assert.deepEqual(await reopen(), ['assistant: Once upon', interrupted])
  overlay.report(say(' a time.'), completeRun)
  assert.deepEqual(await reopen(), ['assistant: Once upon a time.'])
})

/**
 * Carries the whole text up to now, where `say` carries just the next piece. The page must replace
 * with the one and append the other.
 */
const soFar = (text: string): NormalizedEvent => ({
  type: 'task_update',
  message: { model: '', id: '', role: 'assistant', content: [{ type: 'text', text }], stop_reason: 'stop', usage: {} },
})

test('an answer goes on where it was when the page was loaded anew, with what was said meanwhile', async () => {
  const prompt = { id: 'm1', role: 'user', content: 'Tell a story', timestamp: 1 }
  const cut = { id: 'm3', role: 'assistant', content: 'Once upon', timestamp: 3 }
  const search = { id: 'm2', role: 'tool', content: '', timestamp: 2, toolName: 'web_search', toolStatus: 'running' }
  const overlay = openOverlay({
    'tarvio:tab-health': { tabs: [{ tabId: 'talk', alive: true, activeRequestId: 'r1', claudeSessionId: 'file' }] },
    'tarvio:chat-get-conversation': { id: 'talk', title: 'Story' },
    'tarvio:chat-get-messages': [prompt, search, cut],
    'tarvio:load-session': [
      { role: 'user', content: '[Attached image: a.png]\n\nTell a story', timestamp: 1 },
      { role: 'tool', toolName: 'web_search', content: 'Three stories', timestamp: 2 },
    ],
  })
  // The update arrives while the request is still being answered, so the tab must be ready for
  // events before it asks for the session.
  overlay.link.answer('tarvio:create-session', () => overlay.report(soFar('Once upon a time.')))
  await overlay.store.getState().reopenRunning()
  assert.partialDeepStrictEqual(overlay.tab(), { id: 'talk', status: 'running', activeRequestId: 'r1' })
  overlay.report(say(' The end.'))
  // The stored 'Once upon' gives way to the full text instead of standing before it, and the call
  // gets its result from the session file. The line about the image in that file does not make the
  // prompt a second one.
  assert.deepEqual(overlay.shown(), [
    'user: Tell a story',
    'web_search: Three stories',
    'assistant: Once upon a time. The end.',
  ])
  overlay.report(completeRun)
  // The finished answer is saved under the id of its cut-off row, or the conversation would hold
  // both.
  assert.partialDeepStrictEqual(overlay.sentOn('tarvio:chat-save-message').at(-1), ['talk', { id: 'm3' }])
  assert.deepEqual(overlay.sentOn('tarvio:restore-session'), [])
})

// The text that grows on is not the last message here, as the call stands below it. The update has
// to find 'm2' above the call, and what is said after the result begins a message of its own.
test('what was said before a tool call stands there once when the page is loaded anew during the call', async () => {
  const call = { id: 'm3', role: 'tool', content: '', timestamp: 3, toolName: 'write_file', toolStatus: 'running' }
  const overlay = openOverlay({
    'tarvio:tab-health': { tabs: [{ tabId: 'talk', alive: true, activeRequestId: 'r1', claudeSessionId: 'file' }] },
    'tarvio:chat-get-conversation': { id: 'talk', title: 'Story' },
    'tarvio:chat-get-messages': [
      { id: 'm1', role: 'user', content: 'Write a story', timestamp: 1 },
      { id: 'm2', role: 'assistant', content: 'I write', timestamp: 2, isUnfinished: true },
      call,
    ],
    'tarvio:load-session': [{ role: 'user', content: 'Write a story', timestamp: 1 }],
  })
  overlay.link.answer('tarvio:create-session', () => overlay.report(soFar('I write it.')))
  await overlay.store.getState().reopenRunning()
  overlay.report({ type: 'tool_call_complete', index: 0, result: 'Written' }, say('There it is.'), completeRun)
  assert.deepEqual(overlay.shown().slice(1), [
    'assistant: I write it.',
    'write_file: Written',
    'assistant: There it is.',
  ])
  const saved = overlay
    .sentOn('tarvio:chat-save-message')
    .findLast(([, message]) => (message as typeof call).id === 'm3')
  // Once it has its result, the call is stored without the mark of an unfinished message.
  assert.equal((saved![1] as { isUnfinished?: true }).isUnfinished, undefined)
})

// The run is over, so no event will complete the row that was cut off. The rest comes from the
// session file: 'Once upon' is replaced by its full sentence, and the tool and the last sentence
// are added.
test('an answer that ended while the page was loaded anew is there when its conversation is reopened', async () => {
  const overlay = openOverlay({
    'tarvio:tab-health': { tabs: [{ tabId: 'talk', alive: false, claudeSessionId: 'file' }] },
    'tarvio:chat-get-messages': [
      { id: 'm1', role: 'user', content: 'Tell a story', timestamp: 1 },
      { id: 'm2', role: 'assistant', content: 'Once upon', timestamp: 2 },
    ],
    'tarvio:load-session': [
      { role: 'user', content: 'Tell a story', timestamp: 1 },
      { role: 'assistant', content: 'Once upon a time.', timestamp: 2 },
      { role: 'tool', toolName: 'web_search', content: 'None', timestamp: 3 },
      { role: 'assistant', content: 'The end.', timestamp: 4 },
    ],
  })
  await overlay.store.getState().resumeSession('talk', 'Story')
  const [, ...answer] = overlay.shown()
  assert.deepEqual(answer, ['assistant: Once upon a time.', 'web_search: None', 'assistant: The end.'])
  // The three parts of the answer are saved and the prompt, which was complete, is not.
  assert.equal(overlay.sentOn('tarvio:chat-save-message').length, 3)
})

test('one panel is open at a time, and the embedded browser does not stay above it', () => {
  const overlay = openOverlay({ 'tarvio:eb-hide': undefined })
  const { openBrowserPanelForRun, toggleMarketplace, toggleExpanded } = overlay.store.getState()
  toggleExpanded()
  openBrowserPanelForRun('agent', 'Ada', 'run')
  toggleMarketplace()
  // One request to hide, from the moment when the marketplace took the place of the browser panel.
  // The run that the panel was opened for is forgotten with it.
  assert.equal(overlay.sentOn('tarvio:eb-hide').length, 1)
  assert.partialDeepStrictEqual(overlay.store.getState(), {
    marketplaceOpen: true,
    browserPanelOpen: false,
    browserPanelInitialRunId: null,
    isExpanded: false,
  })
})
