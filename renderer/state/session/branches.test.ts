/*
 * Plays conversations through the store's actions and checks two things: which version of them is
 * shown, and what the model is told with each prompt. An overlay from the fixture stands for the
 * page; `report` feeds it the events of a run, `sentOn` lists what went out on a channel and
 * `shown` gives the messages as `role: text`. A run has to be completed before the next prompt or
 * edit, since a busy tab refuses them. `editAndResend` returns no promise, so `settled` is awaited
 * before its request is looked at.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PromptRequest } from '../../../window-bridge/chat.ts'
import { beginRun, completeRun, openOverlay, say, settled } from './session-fixture.ts'

/**
 * Two finished exchanges, so four messages and two prompts sent, with the tab idle at the end.
 */
async function talk() {
  const overlay = openOverlay()
  const { sendMessage } = overlay.store.getState()
  await sendMessage('One')
  overlay.report(beginRun, say('First'), completeRun)
  await sendMessage('Two')
  overlay.report(beginRun, say('Second'), completeRun)
  return overlay
}

test('an edited message starts anew, and the user can go back and forth between its versions', async () => {
  const overlay = await talk()
  const { editAndResend, switchBranch } = overlay.store.getState()
  // The message keeps its id when it is edited, which is why this one record serves for all the
  // switches below.
  const one = overlay.tab().messages[0]!
  editAndResend(one.id, 'Uno')
  await settled()
  overlay.report(beginRun, say('Primero'), completeRun)
  // Two prompts from `talk` and the edited one.
  assert.equal(overlay.sentOn('tarvio:prompt').length, 3)
  const [old, edited] = [
    ['user: One', 'assistant: First', 'user: Two', 'assistant: Second'],
    ['user: Uno', 'assistant: Primero'],
  ]
  assert.deepEqual(overlay.shown(), edited)
  switchBranch(one.id, 0)
  assert.deepEqual(overlay.shown(), old)
  // There are only versions 0 and 1, so an index of 5 leaves the shown one in place.
  switchBranch(one.id, 5)
  assert.deepEqual(overlay.shown(), old)
  switchBranch(one.id, 1)
  assert.deepEqual(overlay.shown(), edited)
  await overlay.store.getState().sendMessage('Dos')
  const places = overlay.sentOn('tarvio:prompt').map(([request]) => (request as PromptRequest).options.place)
  // The first prompt and the fourth, `Dos`; the third, the edited `Uno`, is read as `places[2]`.
  const [first, , , next] = places
  // `after: null` marks a prompt that opens the conversation, which holds for `One` and for its
  // edited version; `Two` comes after `One`.
  assert.partialDeepStrictEqual(places, [{ after: null }, { after: first!.id }, { after: null }, {}])
  assert.equal(next!.after, places[2]!.id)
  // Both ids belong to the same message, so a place must tell its versions apart, as `versionId`
  // does with the ending `/0` or `/1`.
  assert.notEqual(next!.after, first!.id)

  // Ends the run of `Dos`; otherwise the tab would be busy and the edit refused.
  overlay.report(beginRun, completeRun)
  // The branches are in place as soon as the call returns, hence no `settled` here. The newest
  // version, `Un`, is the message itself and not among its branches.
  editAndResend(one.id, 'Un')
  assert.deepEqual(
    overlay.tab().messages[0]?.branches?.map(({ content }) => content),
    ['One', 'Uno'],
  )
})

test('who goes back from the answer of a model to that of a coding CLI goes on from there', async () => {
  const overlay = await talk()
  const { setChatMode, sendMessage, editAndResend, switchBranch } = overlay.store.getState()
  // A function, because the last request is another one after each prompt.
  const lastRequest = () => (overlay.sentOn('tarvio:prompt').at(-1)![0] as PromptRequest).options
  // The place of `Two`, the last prompt that the chat engine hears before the CLI takes over.
  const { id: second } = lastRequest().place!
  setChatMode('code')
  await sendMessage('Three')
  overlay.report(say('By the CLI'), completeRun)
  // The last message is the answer, so the one before it is the user's prompt.
  const three = overlay.tab().messages.at(-2)!
  setChatMode('chat')
  // The same words in another mode still make a new version: 0 has the CLI's answer, 1 the
  // model's.
  editAndResend(three.id, 'Three')
  await settled()
  overlay.report(beginRun, say('By the model'), completeRun)
  switchBranch(three.id, 0)
  await sendMessage('Four')
  // The engine never heard the CLI's answer, so the prompt has to carry it. The flag `s` lets the
  // dots match across line breaks.
  assert.match(lastRequest().prompt, /By the CLI.*Four/s)
  // `Four` ties on to `Two`, not to the version of `Three` that the model answered, which is no
  // longer shown.
  assert.equal(lastRequest().place!.after, second)
  overlay.report(beginRun, completeRun)

  setChatMode('code')
  await sendMessage('Five')
  // The CLI fails without having answered, so the retry in chat mode asks the engine the same
  // prompt.
  overlay.report({ type: 'error', message: 'Not signed in', isError: true })
  setChatMode('chat')
  await overlay.store.getState().retryPrompt()
  const { id: fifth } = lastRequest().place!
  overlay.report(beginRun, say('Fine'), completeRun)
  await sendMessage('Six')
  // The engine has answered `Five` by now, so `Six` goes out bare, with nothing retold.
  assert.partialDeepStrictEqual(lastRequest(), { prompt: 'Six', place: { after: fifth } })
})

test('in a reopened conversation the model is told of the version that is shown, and of no other', async () => {
  // Makes a stored message; only the id `q` gives a user's one.
  const said = (id: string, content: string, timestamp: number) => {
    return { id, role: id === 'q' ? 'user' : 'assistant', content, timestamp }
  }
  const versions = [
    { content: 'Capital of France?', continuation: [said('a1', 'Paris', 2)] },
    { content: 'Capital of Italy?', continuation: [said('a2', 'Rome', 4)] },
  ]
  // Here the shown version, number 1, is among the branches too, and its content and answer are
  // repeated as the conversation itself.
  const question = { ...said('q', 'Capital of Italy?', 3), branches: versions, activeBranch: 1 }
  const overlay = openOverlay({ 'tarvio:chat-get-messages': [question, said('a2', 'Rome', 4)] })
  const { resumeSession, sendMessage, switchBranch, editAndResend } = overlay.store.getState()
  const told = () => (overlay.sentOn('tarvio:prompt').at(-1)![0] as PromptRequest).options.prompt
  await resumeSession('talk', 'Capitals')
  await sendMessage('How old?')
  overlay.report(beginRun, say('Old'), completeRun)
  // The first prompt after reopening retells the conversation in its order, as the backend has not
  // seen it.
  assert.match(told(), /Italy.*Rome.*How old/s)
  await sendMessage('How large?')
  overlay.report(beginRun, say('Large'), completeRun)
  // Compared whole: once the backend has been told, the next prompt carries no history.
  assert.equal(told(), 'How large?')
  assert.deepEqual(overlay.sentOn('tarvio:delete-session'), [])

  switchBranch('q', 0)
  await sendMessage('And its river?')
  overlay.report(beginRun, say('The Seine'), completeRun)
  // The backend knew the version about Italy, so the other one is told from its beginning.
  assert.match(told(), /France.*Paris.*river/s)
  assert.doesNotMatch(told(), /Rome/)
  // One deletion in all, naming the reopened conversation: the session that remembered Rome had to
  // go.
  assert.deepEqual(overlay.sentOn('tarvio:delete-session'), [['talk']])

  switchBranch('q', 1)
  // Switching back restores all six messages, so this is `How large?`. Its replacement needs the
  // history again, since the session now holds the version about France.
  editAndResend(overlay.tab().messages.at(-2)!.id, 'How wide?')
  await settled()
  assert.match(told(), /Italy.*Rome.*How old.*How wide/s)
})

test('a chat model that answers again in place of a coding CLI is told what came before', async () => {
  const overlay = openOverlay()
  const { setChatMode, sendMessage, editAndResend } = overlay.store.getState()
  setChatMode('code')
  for (const prompt of ['Make a page', 'Now in blue']) {
    await sendMessage(prompt)
    overlay.report(beginRun, say('Done.'), completeRun)
  }
  setChatMode('chat')
  editAndResend(overlay.tab().messages.at(-2)!.id, 'Now in blue')
  await settled()
  // The first request on this channel is already the chat model's; the two prompts for the CLI did
  // not go through it.
  const [{ options }] = overlay.sentOn('tarvio:prompt')[0] as [PromptRequest]
  // The marker follows directly on the first exchange, so the answer that is being replaced is not
  // told.
  assert.match(options.prompt, /User: Make a page\nAssistant: Done\.\n\n\[Current message:\]\nNow in blue$/)
})

test('while an answer is coming, neither an edit nor another version touches it', async () => {
  const overlay = await talk()
  const { editAndResend, sendMessage, switchBranch } = overlay.store.getState()
  await sendMessage('Three')
  // No `completeRun`, which keeps the tab busy for the rest of the test.
  overlay.report(beginRun, say('Thi'))
  const sent = overlay.sentOn('tarvio:prompt').length
  editAndResend(overlay.tab().messages[0]!.id, 'Uno')
  switchBranch(overlay.tab().messages[0]!.id, 0)
  // Gives a prompt that was wrongly sent the time to show up in the count.
  await settled()
  assert.equal(overlay.sentOn('tarvio:prompt').length, sent)
  assert.deepEqual(overlay.shown().slice(0, 2), ['user: One', 'assistant: First'])
  assert.equal(overlay.shown().at(-1), 'system: Error: A request is already running in this tab.')
})

test('a message sent again brings its files', async () => {
  const overlay = openOverlay()
  const dataUrl = 'data:image/png;base64,AA=='
  overlay.store
    .getState()
    .addAttachments([{ id: '1', type: 'image', name: 'b.png', path: '/b.png', mimeType: 'image/png', dataUrl }])
  await overlay.store.getState().sendMessage('What is it?')
  overlay.report(beginRun, completeRun)
  // Nothing is attached anew, so the picture can only come from the message.
  overlay.store.getState().editAndResend(overlay.tab().messages[0]!.id, 'What is it?')
  await settled()
  const [first, second] = overlay.sentOn('tarvio:prompt').map(([request]) => (request as { options: object }).options)
  assert.partialDeepStrictEqual(second, {
    prompt: '[Attached image: b.png]\nFile path: /b.png\n\nWhat is it?',
    imageAttachments: [{ dataUrl }],
  })
  // The first request had the picture as well, so the second one matches what was sent originally.
  assert.partialDeepStrictEqual(first, { imageAttachments: [{ dataUrl }] })
})
