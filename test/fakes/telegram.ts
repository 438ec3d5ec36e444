/** Telegram's side of a bot, behind the server that stands for the outside world. The test plays the people. */
import { setTimeout as wait } from 'node:timers/promises'
import { type Answer, json, type startOutside } from './outside.ts'

type Outside = Awaited<ReturnType<typeof startOutside>>
type Sent = { chat_id: string; text: string }

const CHECK_MS = 20

export function startTelegram(outside: Outside, token = '123:abc') {
  const updates: { update_id: number; message: object }[] = []
  const sent: Sent[] = []
  const files = new Map<string, Uint8Array>()
  let nextId = 1
  let polls = 0
  const idOf = (person: string) => [...person].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 1e9, 7)

  const method = (name: string, answer: (body: never) => unknown): void =>
    outside.on(`POST api.telegram.org/bot${token}/${name}`, async (call, response) =>
      json({ ok: true, result: await answer(call.body as never) })(call, response),
    )
  method('getMe', () => ({ id: 1, is_bot: true, first_name: 'Garden bot', username: 'garden_bot' }))
  method('sendMessage', (message: Sent) => {
    sent.push(message)
    return { message_id: nextId++ }
  })
  outside.on(`POST api.telegram.org/bot${token}/getUpdates`, async (call, response) => {
    const { offset } = call.body as { offset: number }
    polls++
    while (updates[0] && updates[0].update_id < offset) updates.shift() // confirmed, they never come again
    const find = () => updates.filter(({ update_id }) => update_id >= offset)
    while (find().length === 0 && !response.destroyed) await wait(CHECK_MS)
    await json({ ok: true, result: find() })(call, response)
  })
  method('getFile', ({ file_id }: { file_id: string }) => ({ file_path: `files/${file_id}` }))
  const sendFile: Answer = ({ url }, response) => void response.end(files.get(url.split('/').at(-1)!))
  outside.on(`GET api.telegram.org/file/bot${token}/files/*`, sendFile)

  return {
    sent,
    /** Whether the bot has confirmed all that was written. */
    get isRead() {
      return updates.length === 0
    },
    idOf: (person: string) => String(idOf(person)),
    /** Once a bot that starts now listens. */
    async connected() {
      const before = polls
      while (polls === before) await wait(CHECK_MS)
    },
    /** Somebody writes to the bot, with what else belongs to the message. */
    write(person: string, text: string, more: object = {}) {
      const id = idOf(person)
      const from = { id, is_bot: false, first_name: person }
      const message = { message_id: nextId++, from, chat: { id, type: 'private' }, text, ...more }
      updates.push({ update_id: nextId++, message })
      return String(id)
    },
    /** For a message that names it by its id. */
    addFile: (id: string, content: Uint8Array) => void files.set(id, content),
    /** What a chat has got, once there are so many. */
    async received(chatId: string, count: number): Promise<string[]> {
      const texts = () => sent.filter(({ chat_id }) => chat_id === chatId).map(({ text }) => text)
      while (texts().length < count) await wait(CHECK_MS)
      return texts()
    },
  }
}
