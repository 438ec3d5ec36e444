/*
 * Drives the composer by typing, keys and its actions, then looks at its state, the messages shown
 * and the calls that reached the bridge. Each test opens a composer of its own, so no draft or tab
 * passes from one to the next. Work that runs on after a key press is awaited with settled().
 * Where two steps stand without an await between them, that gap is what the test is about, and an
 * await put there would empty it of meaning.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NormalizedEvent, PromptRequest } from '../../../window-bridge/chat.ts'
import type { TabAttachment } from '../../../window-bridge/prompt-context.ts'
import { beginRun, completeRun, settled } from '../../state/session/session-fixture.ts'
import { createTeam, openComposer } from './composer-fixture.ts'

const picture: TabAttachment = { id: '1', type: 'image', name: 'a.png', path: '/a.png', mimeType: 'image/png' }
const ada = { chatTarget: { agentId: 'a1', agentName: 'Ada' } }

test('two quick presses of Enter send once, and nothing goes out by a held key or while the tab is busy', async () => {
  const { composer, type, press, shown, report } = openComposer()
  type('Hello')
  assert.equal(press('Enter', { shiftKey: true }), false) // a new line
  press('Enter', { repeat: true }) // held down since it pressed a button
  await settled()
  assert.deepEqual(shown(), [])
  press('Enter')
  // No await stands between the two presses, so this one comes before the first has settled.
  press('Enter')
  await settled()
  assert.deepEqual(shown(), ['user: Hello'])
  report(beginRun)
  // No agent or channel of the fixture is called nobody, so the mention has no row that Enter
  // could choose. The text stays because the run has begun and not ended.
  type('And more @nobody')
  press('Enter')
  await settled()
  assert.partialDeepStrictEqual(composer.getState(), { text: 'And more @nobody', typeahead: null })
  assert.deepEqual(shown(), ['user: Hello'])
})

test('Claude plans first after Control+Shift+P, on any keyboard; no other model would', async () => {
  // Undefined at first, so there is no choice to wait for. The first press then finds a chat mode
  // other than "code" and must leave the tab at "execute".
  let choice: Promise<void> | undefined
  const { press, store, tab } = openComposer({ whenBackendChosen: () => choice })
  const inPlaceOfP = { ctrlKey: true, shiftKey: true, code: 'KeyP' }
  press('P', inPlaceOfP)
  await settled()
  assert.equal(tab().planMode, 'execute')
  // The mode turns to "code" only after the key is pressed, so the press has to wait for this
  // promise before it can tell which model it is for.
  choice = settled().then(() => store.setState({ chatMode: 'code' }))
  // Both presses come from the same place on the keyboard. A Latin letter counts as what it is, so
  // L is no P; a letter of another script says nothing about P, and there the place decides.
  assert.equal(press('L', inPlaceOfP), false, 'a keyboard with other places')
  assert.equal(press('З', inPlaceOfP), true, 'a Russian keyboard')
  await choice
  await settled()
  assert.equal(tab().planMode, 'plan')
})

test('keys of an input method are left to it', async () => {
  const { composer, type, press, sentOn } = openComposer()
  type('にほん')
  for (const key of ['Enter', 'Escape']) {
    assert.equal(press(key, { isComposing: true }), false)
    // Browsers report the key code 229 for a key that an input method is handling, also at moments
    // when isComposing is false. Either sign alone has to be enough.
    assert.equal(press(key, { keyCode: 229 }), false)
  }
  await settled()
  assert.equal(composer.getState().text, 'にほん')
  assert.deepEqual(sentOn('tarvio:hide-window'), [])
})

test('a draft stays through a change of tabs, a reload and what is put before it', async () => {
  const { composer, type, store, reload } = openComposer({ team: createTeam().team })
  composer.getState().openMentionFromMenu('@', 0)
  await settled()
  // The mention of a3 begins here: with the list open, sending takes the highlighted agent. It
  // can't come from the typing below, because edit only carries earlier mentions over and knows no
  // ids of agents.
  composer.getState().send()
  type('@Scout find a hotel')
  await store.getState().createTab()
  // These words are 8 characters long, so the mention moves with its text from 0 to 8.
  composer.getState().beginWith('/travel ')
  const { text, mentions } = reload().getState()
  assert.equal(text, '/travel @Scout find a hotel')
  assert.partialDeepStrictEqual(mentions, [{ entityId: 'a3', start: 8 }])
})

test('files that wait for the next prompt stay through a reload, and pictures are read again', async () => {
  const picture = { dataUrl: 'data:image/png;base64,AA==', mimeType: 'image/png', byteLength: 1 }
  const { store, tab, reload } = openComposer({}, { 'dori:read-image-as-dataurl': picture })
  const dot = { id: 'f1', type: 'image' as const, name: 'dot.png', path: '/home/dot.png', mimeType: 'image/png' }
  const letter = {
    id: 'f2',
    type: 'file' as const,
    name: 'letter.txt',
    path: '/home/letter.txt',
    mimeType: '',
    size: 8,
  }
  // The composer saves the attachments as soon as they change. Since the path of the picture
  // differs from its name, its data URL is left out and must later come from the bridge.
  store.getState().addAttachments([{ ...dot, dataUrl: picture.dataUrl }, letter])
  // The kept files are read from the storage while the composer is being created. This has to come
  // before the new tab, whose empty list is saved over them.
  const reloaded = reload()
  await store.getState().createTab() // as the page begins with an empty one
  await reloaded.getState().bringBackFiles()
  assert.deepEqual(tab().attachments, [{ ...dot, dataUrl: picture.dataUrl }, letter])
})

test('a post that its channel refuses comes back in front of what was written since', async () => {
  const { team, sent } = createTeam({ selectedChannelId: 'c1' })
  const { composer, type, press } = openComposer({ team })
  team.refuses = true
  type('First')
  press('Enter')
  // One microtask is enough for the field to be emptied, but not for the refusal to come back. The
  // next text is thus typed between the two. As typing also clears channelSendError, the error
  // found below was surely set after it.
  await Promise.resolve()
  type('Second')
  await settled()
  assert.partialDeepStrictEqual(composer.getState(), { text: 'First\n\nSecond', channelSendError: 'channel not found' })
  team.refuses = false
  press('Enter')
  await settled()
  assert.deepEqual(sent, ['First\n\nSecond'])
  assert.partialDeepStrictEqual(composer.getState(), { text: '', channelSendError: null })
})

test('files only go to the main chat: a text leaves them behind, and the user is told', async () => {
  const { team, sent } = createTeam({ selectedChannelId: 'c1' })
  const { composer, type, press, store, tab, sentOn } = openComposer({ team })
  store.getState().addAttachments([picture])
  press('Enter')
  await settled()
  assert.match(composer.getState().fileProblem!, /main chat/)
  team.chat.setState(ada)
  type('Look')
  press('Enter')
  press('Enter')
  await settled()
  assert.deepEqual(sent, ['Look'])
  assert.match(composer.getState().fileProblem!, /main chat/)
  assert.deepEqual(tab().attachments, [picture])
  // The second of the two presses found an empty field and a waiting picture. It must not have
  // sent that picture to the main chat by itself.
  assert.deepEqual(sentOn('tarvio:prompt'), [])

  press('Enter')
  await settled()
  const [request] = sentOn('tarvio:prompt')[0] as [PromptRequest]
  // There is no text this time, so a set phrase ends the prompt in its place.
  assert.match(request.options.prompt, /See attached files$/)
  assert.deepEqual(tab().attachments, [])
})

test('chosen files go with the conversation for which they were chosen, wherever the user is by then', async () => {
  const { composer, store, tab } = openComposer({}, { 'tarvio:attach-files': [picture] })
  const first = tab().id
  const second = await store.getState().createTab()
  // chooseFiles notes the active tab before it first waits, so the picture goes to the second tab
  // although the first is selected before the answer comes.
  const choosing = composer.getState().chooseFiles()
  store.getState().selectTab(first)
  await choosing
  assert.deepEqual(tab().attachments, [])
  store.getState().selectTab(second)
  assert.deepEqual(tab().attachments, [picture])
})

test('Enter waits for the files that are being chosen, and sends nothing in another tab', async () => {
  const { composer, type, press, store, tab, link, shown } = openComposer()
  const first = tab().id
  const second = await store.getState().createTab()
  let choose: ((files: TabAttachment[]) => void) | undefined
  // The answer stays open until the test calls `choose`, as a file dialog does until the user is
  // done.
  link.answer('tarvio:attach-files', () => new Promise((resolve) => (choose = resolve)))
  const sendWhileChoosing = async (meanwhile: () => void) => {
    const choosing = composer.getState().chooseFiles()
    press('Enter')
    await settled()
    assert.equal(composer.getState().text, 'What is this?')
    // Comes before the files are handed over, so the waiting Enter finds the user in another tab
    // once it may go on.
    meanwhile()
    choose!([picture])
    await choosing
    await settled()
  }
  type('What is this?')
  await sendWhileChoosing(() => store.getState().selectTab(first))
  assert.deepEqual(shown(), [])
  assert.equal(composer.getState().text, 'What is this?')
  store.getState().selectTab(second)
  await sendWhileChoosing(() => {})
  // One picture from each round: the first was attached to this tab although its Enter sent
  // nothing.
  assert.equal(tab().messages[0]!.attachments?.length, 2)
})

test('Escape closes the list, then ends the reply, then hides the window', () => {
  const { team } = createTeam({ ...ada, replyingTo: { senderName: 'Ada', preview: 'Done' } })
  const { composer, type, press, sentOn } = openComposer({ team })
  type('/x')
  press('Escape')
  assert.partialDeepStrictEqual(composer.getState(), { text: '/x', typeahead: null, replyingTo: { preview: 'Done' } })
  press('Escape')
  // Needs no await: the reply is cleared in the store of the team, and the composer follows that
  // store within the same call.
  assert.equal(composer.getState().replyingTo, null)
  assert.deepEqual(sentOn('tarvio:hide-window'), [])
  press('Escape')
  assert.equal(sentOn('tarvio:hide-window').length, 1)
})

test('who begins a reply writes on in the field', () => {
  const { team } = createTeam(ada)
  const { composer } = openComposer({ team })
  const { caret } = composer.getState()
  team.chat.setState({ replyingTo: { senderName: 'Ada', preview: 'Done' } })
  // Compared by identity. focusField sets a new object each time, even when the place in it is
  // null as before.
  assert.notEqual(composer.getState().caret, caret)
})

test('agents are listed by organisation, that of the user first, and members of the channel before all', async () => {
  const { team } = createTeam({ selectedChannelId: 'c1', membersByChannel: { c1: [{ agentId: 'a2' }] } })
  const { composer, type } = openComposer({ team })
  const rows = () =>
    composer.getState().typeahead?.rows.map((row) => ('orgName' in row ? `${row.orgName}: ${row.name}` : ''))
  type('@')
  // The agents arrive after the list has opened, and the open list is then filled anew. Later
  // queries find them loaded, so they need no wait.
  await settled()
  // Ops Lead belongs to o2 but is listed once only, under the channel.
  assert.deepEqual(rows(), ['In this channel: Ops Lead', 'Northwind: Scout', 'Unassigned: Devops', 'Unknown org: Opal'])
  type('@op')
  // The query may stand anywhere in a name: "op" is found in Devops as well as at the start of
  // Opal, but not in Scout.
  assert.deepEqual(rows(), ['In this channel: Ops Lead', 'Unassigned: Devops', 'Unknown org: Opal'])
  // A hyphen in the query matches the space in "Ops Lead".
  type('@ops-l')
  assert.deepEqual(rows(), ['In this channel: Ops Lead'])
})

test('Enter after a lone slash does nothing; after a letter it runs the highlighted command', async () => {
  const { composer, type, press, store, shown } = openComposer()
  store.getState().addSystemMessage('Kept')
  type('/')
  press('Enter')
  await settled()
  assert.equal(composer.getState().text, '/')
  assert.deepEqual(shown(), ['system: Kept'])
  type('/c')
  // Moves the highlight down by one row. The answer below shows that Enter ran that row, and the
  // earlier message is still there.
  press('ArrowDown')
  press('Enter')
  await settled()
  assert.deepEqual(shown(), ['system: Kept', 'system: No cost data yet — send a message first.'])
})

test('after /skills the menu lists the skills alone, and a chosen one begins the text', async () => {
  const skills = [{ name: 'Invoices', sources: ['gemini'] }]
  const { composer, type, press } = openComposer({ listSkills: async () => skills })
  type('/skills')
  press('Enter')
  await settled()
  assert.partialDeepStrictEqual(composer.getState().typeahead, { rows: [{ command: '/Invoices' }] })
  // The menu stays open without a slash and filters by the plain text. No skill matches "letters",
  // so it has no rows, yet "in" finds Invoices again.
  type('letters')
  assert.deepEqual(composer.getState().typeahead?.rows, [])
  type('in')
  press('Enter')
  await settled()
  assert.equal(composer.getState().text, '/Invoices ')
})

const qwen = { model: 'qwen3.5:9b', provider: 'Ollama', providerId: 'tarvio-ollama', type: 'ollama' }

test('who has no model to switch to is told where to add one, in a card that opens for it', async () => {
  const { type, press, shown, store } = openComposer({}, { 'dori:get-available-models': [] })
  type('/model Nope')
  press('Enter')
  await settled()
  assert.match(shown()[0]!, /Unknown model "Nope"\. There is no other yet; add one/)
  assert.equal(store.getState().isExpanded, true)
})

test('the model can be switched by its name or a part of it, also while the tab is busy', async () => {
  const models = ['qwen3.5:9b', 'qwen-3.5-mini', 'qwen-3.5'].map((model) => ({ ...qwen, model }))
  const { composer, type, press, shown, store } = openComposer({}, { 'dori:get-available-models': models })
  type('Hello')
  press('Enter')
  await settled()
  // The rows build on each other, since the model chosen by one is still set in the next. Case,
  // outer spaces and a space for a hyphen don't matter. "Qwen 3.5" takes the whole name although
  // the mini model stands earlier and contains it too. "QWEN" fits all three, and the first wins.
  // What follows the first line stays in the field, and an unknown name leaves the choice alone.
  for (const [line, left, chosen] of [
    ['/model qwen 3.5 Mini \n', '', 'qwen-3.5-mini'],
    ['/model Qwen 3.5', '', 'qwen-3.5'],
    ['/model QWEN\nWrite a long letter', 'Write a long letter', 'qwen3.5:9b'],
    ['/model Nope', '', 'qwen3.5:9b'],
  ] as const) {
    type(line)
    press('Enter')
    press('Enter')
    await settled()
    assert.equal(composer.getState().text, left)
    assert.equal(store.getState().preferredModel, chosen)
  }
  // Index 0 is the user's Hello and 1 to 3 are the switches, so the second Enter of each round has
  // added no message.
  assert.match(shown()[3]!, /^system: Model switched to Qwen/i)
  assert.match(shown()[4]!, /^system: Unknown model "Nope". Available: Qwen/i)
})

const modelSwitches = [
  { from: 'codex', model: 'gpt-4o-mini', to: 'chat' },
  { from: 'code', model: 'gpt-4o-mini', to: 'chat' },
  { from: 'code', model: 'qwen3.5:9b', to: 'code' }, // Claude Code can run models of Ollama
] as const

for (const { from, model, to } of modelSwitches) {
  test(`/model ${model} leads from "${from}" to "${to}", and no model that can't chat is taken`, async () => {
    const own = (id: string) => ({ ...qwen, model: id, providerId: `custom-api:${id}` })
    const models = [own('text-embedding-3-small'), own('gpt-4o-mini'), qwen]
    const { type, press, store, shown } = openComposer({}, { 'dori:get-available-models': models })
    store.setState({ chatMode: from })
    // The model that can chat comes first, so the refused one has a choice to leave untouched.
    for (const word of [model, 'embedding']) {
      type(`/model ${word}`)
      press('Enter')
      await settled()
    }
    assert.partialDeepStrictEqual(store.getState(), { chatMode: to, preferredModel: model })
    // The lookahead fails if "Embedding" is named anywhere in the rest of that line, so the list
    // of choices must leave such models out as well.
    assert.match(shown().at(-1)!, /Unknown model "embedding"\. Available: (?!.*Embedding)/)
  })
}

test('while Claude Code answers, its own models come first, which the plan of the user pays for', async () => {
  const paidByKey = { ...qwen, model: 'claude-opus-4.6', providerId: 'custom-api:1' }
  const { type, press, store, shown } = openComposer({}, { 'dori:get-available-models': [paidByKey] })
  store.setState({ chatMode: 'code' })
  // "opus" fits both Claude Code's own model and the one paid by key. The own one is taken, which
  // leaves preferredModel null. The bare command then lists the choices and marks the current one.
  for (const line of ['/model opus', '/model']) {
    type(line)
    press('Enter')
    await settled()
  }
  assert.partialDeepStrictEqual(store.getState(), { chatMode: 'code', preferredModel: null, claudeCodeModel: 'opus' })
  assert.match(shown().at(-1)!, /● Opus 4\.7\n {2}○ Sonnet 4\.6\n {2}○ Haiku 4\.5\n {2}○ Claude Opus 4\.6/)
})

test('what the last run cost is told in one line', async () => {
  const { type, press, shown, report } = openComposer()
  report({ ...beginRun, skills: ['cost'] } as NormalizedEvent) // Claude Code has commands of the same names
  // The cost is rounded to four decimals, 0.01234 to $0.0123, and 12,340 ms become 12.3s. The
  // usage has no output tokens, which count as 0.
  const ended = { ...completeRun, costUsd: 0.01234, durationMs: 12_340, usage: { input_tokens: 1234 } }
  report(ended as NormalizedEvent)
  type('/cost')
  press('Enter')
  await settled()
  assert.equal(shown().at(-1), 'system: $0.0123 · 12.3s · 1 turn · 1,234 in / 0 out')
  // With a duration of 0 and an empty usage, the answer is a sentence and not a row of zeros.
  report({ ...completeRun, durationMs: 0, usage: {} })
  type('/cost')
  press('Enter')
  await settled()
  assert.equal(shown().at(-1), 'system: The last run did not tell what it has cost.')
})

test('stopping ends all work for the user, and this tab also where the first step fails', async () => {
  const { composer, type, press, sentOn, link, tab } = openComposer()
  type('Hello')
  press('Enter')
  await settled()
  // Replaces the good answer of the fixture, so the first step of stopping throws. The call for
  // this tab must still go out, once and with its id.
  link.answer('tarvio:stop-automation', () => {
    throw new Error('gone')
  })
  await composer.getState().stop()
  assert.deepEqual(sentOn('tarvio:stop-tab'), [[tab().id]])
})
