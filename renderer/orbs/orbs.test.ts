import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createOrbManifest } from '../../window-bridge/orbs-fixture.ts'
import { openOverlay, settled } from '../state/session/session-fixture.ts'
import { isBusy } from '../state/session-tab.ts'
import { injectOrbSdkIntoHtml } from './orb-document.ts'
import { answerOrb } from './orb-messages.ts'
import { ORB_SDK_SCRIPT } from './orb-sdk-script.ts'

test('the script stands at the end of the first head, or before everything', () => {
  const pages = [
    ['<head>$&</HEAD></head>', `<head>$&${ORB_SDK_SCRIPT}</HEAD></head>`],
    ['<p>', `${ORB_SDK_SCRIPT}<p>`],
  ]
  for (const [page, expected] of pages) assert.equal(injectOrbSdkIntoHtml(page!), expected)
})

test('an orb speaks for itself alone, and opens links only for a click', async () => {
  const called: unknown[] = []
  const note =
    (name: string, answer?: unknown) =>
    async (...args: unknown[]) => {
      called.push([name, ...args])
      return answer as never
    }
  const posted: object[] = []
  const say = (message: unknown, isClicked = false) =>
    answerOrb(
      {
        orbId: 'mine',
        bridge: {
          orbBridge(...args) {
            if (args[2] === 'fail') return Promise.reject('odd')
            return note('bridge', args[2] === 'query' ? new TextEncoder().encode('[{"rose":"ä"}]') : 1)(...args)
          },
          orbToolResult: note('tool'),
          orbStorageSet: note('set'),
          orbStorageGet: note('get', null),
          openExternal: note('open'),
        },
        post: (message) => posted.push(message),
        isClicked,
      },
      message,
    )
  const request = { type: 'orb_sdk_request', id: 1, namespace: 'db', method: 'run', orbId: 'other' }
  const link = { type: 'orb_open_link', url: 'https://example.com/' }
  const storage = { type: 'orb_storage_set', key: 'a' }
  const query = { ...request, method: 'query' }
  for (const message of [request, query, { ...request, id: '1' }, { ...request, method: 'fail' }, link, null])
    await say(message)
  for (const message of [
    { ...storage, value: 1 },
    { ...storage, value: 'x' },
    { type: 'orb_storage_get', key: 'b' },
  ]) {
    await say(message)
  }
  await say(link, true)
  assert.deepEqual(called, [
    ['bridge', 'mine', 'db', 'run', {}],
    ['bridge', 'mine', 'db', 'query', {}],
    ['set', 'mine', 'a', 'x'],
    ['get', 'mine', 'b'],
    ['open', 'https://example.com/'],
  ])
  assert.deepEqual(posted, [
    { type: 'orb_sdk_response', id: 1, result: 1 },
    { type: 'orb_sdk_response', id: 1, result: [{ rose: 'ä' }] },
    { type: 'orb_sdk_response', id: 1, error: 'Unknown error' },
    { type: 'orb_storage_result', key: 'b', value: null },
  ])
})

test('a wish becomes an orb beside those that are there; the user decides what it may open', async () => {
  const manifest = createOrbManifest({ id: 'Todo List', permissions: { connector_access: ['gmail'] } })
  let reply = 'Which colour?'
  const overlay = openOverlay({
    'tarvio:find-free-orb-id': 'todo-list-2',
    'tarvio:create-tab': { tabId: 'another' },
    'dori:extract-file-text': 'Monday',
    'tarvio:install-orb': { success: true, folder: '/orbs/it' },
  })
  const { store, link, sentOn, shown, tab } = overlay
  link.answer('tarvio:design-orb', () => reply)
  link.answer('tarvio:generate-orb', () => ({ manifest, panelHtml: '', iconSvg: '' }))
  const send = async (text: string) => {
    await store.getState().sendMessage(text)
    await settled()
  }
  store.getState().addSystemMessage('Earlier')
  store.getState().setChatMode('code')
  await store.getState().buildOrb()
  await send('A todo list')
  const { id } = tab()
  await store.getState().createTab()
  assert.equal(store.getState().chatMode, 'code', 'elsewhere')
  store.getState().selectTab(id)
  const file = { id: 'f', type: 'file' as const, name: 'days.txt', path: '/days.txt', mimeType: 'text/plain', size: 6 }
  store.getState().addAttachments([file])
  reply = 'READY_TO_GENERATE: A red list.'
  void send('Red')
  while (!store.getState().orbQuestions[0]) await settled()
  assert.deepEqual(sentOn('tarvio:install-orb'), [])
  store.getState().answerOrbQuestion(true)
  while (!store.getState().activeOrbPanel) await settled()

  assert.deepEqual(shown(), [
    'system: Earlier',
    'user: A todo list',
    'assistant: Which colour?',
    'user: Red',
    'assistant: A red list.',
    'create_orb: /orbs/it: panel.html, manifest.json, icon.svg, written by ../guide.md',
  ])
  const [conversation] = sentOn('tarvio:generate-orb')[0] as [{ role: string; content: string }[]]
  assert.deepEqual(
    conversation.map(({ content }) => content),
    [
      'A todo list',
      'Which colour?',
      '[Attached: days.txt]\n<file_content>\nMonday\n</file_content>\n\nRed',
      'A red list.',
      'Build it.',
    ],
  )
  const state = store.getState()
  assert.deepEqual(
    [state.activeOrbPanel, state.chatMode, state.isExpanded],
    ['todo-list-2', 'code', false],
    'as before',
  )
  assert.deepEqual(sentOn('tarvio:find-free-orb-id'), [['todo-list']])
  assert.deepEqual(sentOn('tarvio:prompt'), [])
})

test('two tabs build at once: each is asked about, and neither orb takes the place of the other', async () => {
  const installed: { id: string }[] = []
  const { store, link, sentOn } = openOverlay({ 'tarvio:create-tab': { tabId: 'second' } })
  const manifest = createOrbManifest({ id: 'clock', name: 'Clock', permissions: { screen_access: true } })
  link.answer('tarvio:design-orb', () => 'READY_TO_GENERATE')
  link.answer('tarvio:generate-orb', () => ({ manifest, panelHtml: '', iconSvg: '' }))
  link.answer('tarvio:find-free-orb-id', (id) => `${id}-${installed.length}`)
  link.answer('tarvio:install-orb', (orb) => {
    installed.push((orb as { manifest: { id: string } }).manifest)
    return { success: true, folder: '/orbs/it' }
  })
  for (const wish of ['A clock', 'Another clock']) {
    await store.getState().buildOrb()
    void store.getState().sendMessage(wish)
  }
  while (store.getState().orbQuestions.length < 2) await settled()
  for (let question = 0; question < 2; question++) store.getState().answerOrbQuestion(true)
  while (sentOn('tarvio:install-orb').length < 2 || store.getState().tabs.some(isBusy)) await settled()
  assert.deepEqual(
    installed.map(({ id }) => id),
    ['clock-0', 'clock-1'],
  )
  assert.equal(store.getState().activeOrbPanel, 'clock-1', 'that of the tab in view')
})

test('a page that is loaded anew takes over the orb that is being written', async () => {
  const conversation = [{ role: 'user', content: 'Build it.' }]
  const { store, link, sentOn, shown } = openOverlay({
    'tarvio:list-orb-orders': [{ tabId: 'earlier', conversation }],
    'tarvio:chat-get-conversation': { title: 'A clock' },
    'tarvio:chat-get-messages': [{ id: 'wish', role: 'user', content: 'A clock', timestamp: 1 }],
    'tarvio:tab-health': { tabs: [{ tabId: 'earlier', alive: false }] },
    'tarvio:load-session': [],
    'tarvio:find-free-orb-id': 'notes',
    'tarvio:install-orb': { success: true, folder: '/orbs/it' },
  })
  link.answer('tarvio:generate-orb', () => ({ manifest: createOrbManifest(), panelHtml: '', iconSvg: '' }))
  await store.getState().reopenOrbOrders()
  while (!store.getState().activeOrbPanel) await settled()
  assert.deepEqual(sentOn('tarvio:generate-orb'), [[conversation, 'earlier']])
  assert.deepEqual(sentOn('tarvio:end-orb-order'), [['earlier']])
  assert.equal(shown()[0], 'user: A clock')
})

test('an orb that could not be installed is not installed again with each new page', async () => {
  const { store, link, tab, sentOn } = openOverlay({ 'tarvio:find-free-orb-id': 'notes' })
  link.answer('tarvio:design-orb', () => 'READY_TO_GENERATE')
  link.answer('tarvio:generate-orb', () => ({ manifest: createOrbManifest(), panelHtml: '', iconSvg: '' }))
  link.answer('tarvio:install-orb', () => Promise.reject(new Error('The disk is full')))
  await store.getState().buildOrb()
  await store.getState().sendMessage('A clock')
  while (tab().status !== 'failed') await settled()
  assert.deepEqual(sentOn('tarvio:end-orb-order'), [[tab().id]])
})

test('an orb that is taken over stays with its tab, whatever the user looks at meanwhile', async () => {
  const { store, link, tab } = openOverlay({
    'tarvio:list-orb-orders': [{ tabId: 'earlier', conversation: [] }],
    'tarvio:chat-get-conversation': { title: 'A clock' },
    'tarvio:tab-health': { tabs: [{ tabId: 'earlier', alive: false }] },
  })
  const { id } = tab()
  link.answer('tarvio:load-session', () => {
    if (tab().id === 'earlier') store.getState().selectTab(id)
    return []
  })
  await store.getState().reopenOrbOrders()
  assert.deepEqual([tab().id, store.getState().chatMode], [id, 'chat'])
  store.getState().selectTab('earlier')
  assert.equal(store.getState().chatMode, 'build')
})

test('the chat is open for the wish of a new orb, also where it opens by itself as the list of orbs closes', async () => {
  const { store } = openOverlay()
  store.getState().toggleOrbManager()
  store.subscribe((state, before) => {
    if (before.orbManagerOpen && !state.orbManagerOpen) store.setState({ isExpanded: true })
  })
  await store.getState().buildOrb()
  assert.equal(store.getState().isExpanded, true)
})

test('whoever chooses another mode after "Build your own" is back where they were', () => {
  const { store } = openOverlay()
  const { setChatMode, buildYourOwn, endOrbWish } = store.getState()
  setChatMode('code')
  buildYourOwn()
  endOrbWish()
  assert.equal(store.getState().chatMode, 'code')
})

test('a stopped wish comes to nothing, and a failed one can be told again', async () => {
  const { store, link, shown, tab, sentOn } = openOverlay({ 'tarvio:stop-tab': undefined })
  await store.getState().buildOrb()
  for (const step of ['tarvio:design-orb', 'tarvio:generate-orb']) {
    const answer = Promise.withResolvers<unknown>()
    link.answer('tarvio:design-orb', () => '**READY_TO_GENERATE**')
    link.answer(step, () => answer.promise)
    void store.getState().sendMessage('A clock')
    await settled()
    store.getState().stopTab(tab().id)
    answer.resolve(step === 'tarvio:design-orb' ? 'Too late' : { manifest: createOrbManifest(), panelHtml: '' })
    await settled()
  }
  assert.deepEqual(sentOn('tarvio:install-orb'), [])
  link.answer('tarvio:design-orb', () => Promise.reject(new Error('No credits')))
  await store.getState().sendMessage('A clock again')
  const stopped = ['user: A clock', 'system: Stopped.']
  assert.deepEqual(shown(), [...stopped, ...stopped, 'user: A clock again', 'system: Error: No credits'])
  assert.equal(tab().status, 'failed')
  const { id } = tab()
  store.getState().clearTab()
  store.getState().closeTab(id)
  assert.deepEqual(sentOn('tarvio:end-orb-order'), [[id], [id]], 'nobody waits for what is still written')
})
