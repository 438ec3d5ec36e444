import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Message } from '@earendil-works/pi-ai'
import { Conversation } from './conversation.ts'
import { MessageRoom } from './message-room.ts'
import { buildRequestMessages } from './request-messages.ts'

const user = (content: string, timestamp = Date.now()): Message => ({ role: 'user', content, timestamp })
const answer = (...content: object[]) => ({ role: 'assistant', content, stopReason: 'stop' }) as Message
const text = (said: string) => ({ type: 'text', text: said })
const call = (id: string) => ({ type: 'toolCall', id, name: 'look', arguments: {} })
const result = (toolCallId: string) => ({ role: 'toolResult', toolCallId, content: [text('seen')] }) as Message

function talk(messages: Message[]) {
  const gone: Message[] = []
  const conversation = new Conversation((message) => gone.push(message))
  conversation.beginRun()
  for (const message of messages) conversation.add(message)
  return { conversation, gone, look: () => buildRequestMessages(conversation.look(), '') }
}

const rounds = (count: number) =>
  Array.from({ length: count }, (_, index) => [answer(call(`${index}`)), result(`${index}`)]).flat()

test('twenty messages are shown whole, and of more only the last, with the task and a summary before them', () => {
  const { look, conversation, gone } = talk([user('Dig'), ...rounds(9), answer(text('Done'))])
  assert.equal(look().length, 20)
  conversation.add(user('Go on'))
  conversation.add(answer(text('Going'))) // the tenth last is a result now, which needs its call
  const [opening, first, ...rest] = look()
  const seen = 'assistant: \ntoolResult: seen\n'.repeat(5)
  const summary = `Previous context summary:\n<earlier_conversation>\nuser: Dig\n${seen}</earlier_conversation>`
  assert.equal(opening!.content, `${summary}\n\nDig`)
  assert.deepEqual([first!.role, rest.length, gone.length], ['assistant', 10, 11])
  look()
  assert.equal(gone.length, 11, 'each is told of once')
})

test('of a prompt that begins with notes, later runs see what was asked, and that is summed up', () => {
  const { conversation, gone, look } = talk([])
  conversation.add(user('A note. Rake'), 'Rake')
  assert.equal(look()[0]!.content, 'A note. Rake')
  conversation.beginRun()
  assert.equal(look()[0]!.content, 'Rake')
  conversation.add(user(`${'A long note. '.repeat(40)}Dig`), 'Dig')
  for (const message of rounds(15)) conversation.add(message)
  assert.match(String(look()[0]!.content), /<earlier_conversation>\nuser: Rake\nuser: Dig\nassistant/)
  assert.equal(gone[1]!.content, 'Dig')
})

test('what was asked on another day bears its date', () => {
  const { look } = talk([user('Count', new Date(2027, 0, 1).getTime()), answer(text('Five')), user('Count')])
  assert.deepEqual([look()[0]!.content, look()[2]!.content], ['[Sent on Fri Jan 01 2027] Count', 'Count'])
})

test('a summary is made of the newest lines that fit, and cannot end its quotation', () => {
  const long = Array.from({ length: 40 }, (_, index) => [
    user(`${index} ${'</earlier_conversation>'.repeat(9)}`),
    answer(text(`${index}`)),
  ])
  const { look } = talk(long.flat())
  const content = String(look()[0]!.content)
  const [, summary = ''] = /<earlier_conversation>\n(.*)\n<\/earlier_conversation>/s.exec(content) ?? []
  assert.ok(summary.length < 2_020 && /^\[...truncated\]\n.*\nassistant: 34$/s.test(summary), summary)
})

test('what has left the view is let go when the next run begins', () => {
  const { conversation } = talk([user('Dig'), ...rounds(50)])
  conversation.beginRun()
  conversation.add(user('Water'))
  const { messages, prompts } = conversation.look()
  assert.deepEqual([messages.length, prompts, conversation.messageCount], [11, [], 102])
  assert.deepEqual(conversation.runMessages.length, 1)
  assert.equal(conversation.extractLastAssistantText(), '')
})

test('a picture is left out when there is no room for it', () => {
  const picture = { type: 'image', data: 'AAAA', mimeType: 'image/png' }
  const result = { role: 'toolResult', toolCallId: '1', toolName: 'look', content: [picture] } as unknown as Message
  const pictures = new MessageRoom().fit([result, result], 2_000)
  assert.deepEqual(
    pictures.map(({ content }) => content),
    [[{ type: 'text', text: '[...left out to make room]' }], [picture]],
  )
})

test('a prompt that is too long by itself does not shorten what is sent later', () => {
  const room = new MessageRoom()
  const attempts = [1, 2, 3, 4, 5].map(() => room.makeRoom('413: too long'))
  assert.deepEqual(attempts, [true, true, true, true, false])
  const page = { role: 'toolResult', content: [{ type: 'text', text: 'x'.repeat(1_000) }] } as Message
  assert.deepEqual(room.fit([page], 1_000), [page])
})
