/**
 * A Telegram bot. Its messages are fetched in a loop of our own: a request waits until something is written, and the next one
 * confirms what came before.
 */
import { isBoolean, isNumber, isRecord, isText, listOf, recordOf } from '../../window-bridge/shapes.ts'
import { cutText } from '../cut-text.ts'
import { describeFetchFailure } from '../fetch-failure.ts'
import { readFileBytes } from '../files/read-file-bytes.ts'
import { outsideAddress } from '../outside-address.ts'
import { parseJson } from '../parse-json.ts'
import { BusyError, type Connector, type ConnectorHost, FinalError, type OutgoingFile } from './connector.ts'
import { pause } from './pause.ts'
import { type ServiceMarks, writeServiceMarkup } from './service-markup.ts'
import { isFirstPart, readTelegramMessages, type TelegramBot } from './telegram-message.ts'

const API = 'https://api.telegram.org'
/** How long Telegram keeps a request open while nobody writes. */
const POLL_SECONDS = 50
/** The pictures of an album and the parts of a long text arrive one by one. */
const PART_PAUSE_MS = 500
const REQUEST_TIMEOUT_MS = 20_000
/** Before `fetch` gives up by itself, after five minutes. */
const FILE_TIMEOUT_MS = 270_000
/** By which request a kind of file is sent, and as which field of it. */
const FILE_REQUESTS = {
  image: ['sendPhoto', 'photo'],
  video: ['sendVideo', 'video'],
  audio: ['sendAudio', 'audio'],
  document: ['sendDocument', 'document'],
} as const
const MAX_CAPTION_LENGTH = 1_024

export const TELEGRAM_MARKS: ServiceMarks = {
  readsTags: true,
  bold: (text) => `<b>${text}</b>`,
  code: (text) => `<code>${text}</code>`,
  block: (text) => `<pre>${text}</pre>`,
}

const isListOfUpdates = listOf(
  recordOf<{ update_id: number; message: unknown; edited_message: unknown }>({
    update_id: isNumber,
    message: (_): _ is unknown => true,
    edited_message: (_): _ is unknown => true,
  }),
)

export class TelegramConnector implements Connector {
  readonly #token: string

  constructor(token: string) {
    this.#token = token
  }

  async run(host: ConnectorHost, signal: AbortSignal): Promise<void> {
    if (!/^\d+:[\w-]+$/.test(this.#token)) throw new FinalError('This is not the token of a Telegram bot.')
    const me = await this.#call('getMe', {}, signal)
    if (!isRecord(me) || !isNumber(me.id) || !isText(me.username))
      throw new Error('Telegram did not say who the bot is')
    const bot: TelegramBot = { id: me.id, username: me.username }
    host.connected(isText(me.first_name) ? me.first_name : bot.username)
    let offset = 0
    while (!signal.aborted) {
      let updates = await this.#getUpdates(offset, POLL_SECONDS, signal)
      host.succeeded()
      for (let known = 0; updates.length > known && isFirstPart(updates.at(-1)!.message); ) {
        known = updates.length
        await pause(PART_PAUSE_MS, signal)
        updates = await this.#getUpdates(offset, 0, signal)
      }
      const messages = updates.map(({ message }) => message)
      const edited = updates.map(({ edited_message }) => edited_message)
      for (const message of readTelegramMessages(messages, bot)) host.receive(message)
      for (const message of readTelegramMessages(edited, bot)) host.receive({ ...message, change: 'edited' })
      offset = Math.max(offset, ...updates.map(({ update_id }) => update_id + 1))
    }
  }

  async #getUpdates(offset: number, timeout: number, signal: AbortSignal) {
    const request = { offset, timeout, allowed_updates: ['message', 'edited_message'] }
    const updates = await this.#call('getUpdates', request, signal, timeout * 1_000)
    if (!isListOfUpdates(updates)) throw new Error('Telegram answered no list of messages')
    return updates
  }

  async send(threadKey: string, text: string): Promise<void> {
    const [chatId, topicId] = threadKey.split(':')
    await this.#call('sendMessage', {
      chat_id: chatId,
      text: writeServiceMarkup(text, TELEGRAM_MARKS),
      parse_mode: 'HTML',
      link_preview_options: { is_disabled: true }, // or Telegram would open each link, whoever has had the model write it
      ...(topicId && { message_thread_id: Number(topicId) }),
    })
  }

  async sendFile(threadKey: string, file: OutgoingFile): Promise<void> {
    const { kind, name, caption, bytes } = file
    const [chatId = '', topicId] = threadKey.split(':')
    const [method, field] = FILE_REQUESTS[kind]
    const form = new FormData()
    form.set('chat_id', chatId)
    if (topicId) form.set('message_thread_id', topicId)
    if (caption) form.set('caption', cutText(caption, MAX_CAPTION_LENGTH))
    form.set(field, new Blob([bytes]), name)
    try {
      await this.#call(method, form, undefined, FILE_TIMEOUT_MS)
    } catch (error) {
      // Pictures that are too large or of a strange form still pass as documents.
      if (!(error instanceof FinalError) || kind === 'document') throw error
      await this.sendFile(threadKey, { ...file, kind: 'document' })
    }
  }

  sendToPerson(personId: string, text: string): Promise<void> {
    return this.send(personId, text)
  }

  async download(fileId: string): Promise<Uint8Array> {
    const file = await this.#call('getFile', { file_id: fileId })
    if (!isRecord(file) || !isText(file.file_path)) throw new Error('Telegram does not hand it out')
    const path = file.file_path.split('/').map(encodeURIComponent).join('/')
    const response = await fetch(outsideAddress(`${API}/file/bot${this.#token}/${path}`), {
      redirect: 'error',
      signal: AbortSignal.timeout(FILE_TIMEOUT_MS),
    })
    return readFileBytes(response)
  }

  async #call(method: string, body: object, stop?: AbortSignal, waitsMs = 0): Promise<unknown> {
    const timeout = AbortSignal.timeout(REQUEST_TIMEOUT_MS + waitsMs)
    // What `fetch` throws may name the address, and the token is part of it.
    const { status, text } = await fetch(outsideAddress(`${API}/bot${this.#token}/${method}`), {
      method: 'POST',
      ...(body instanceof FormData
        ? { body }
        : { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
      redirect: 'error',
      signal: stop ? AbortSignal.any([stop, timeout]) : timeout,
    })
      .then(async (response) => ({ status: response.status, text: await response.text() }))
      .catch((error) => {
        // A file that takes too long would do so each time, and all later answers wait for it.
        const isTooSlow = body instanceof FormData && timeout.aborted
        const reason = describeFetchFailure(error).replaceAll(this.#token, '…')
        throw new (isTooSlow ? FinalError : Error)(`Telegram can't be reached: ${reason}`)
      })
    const answer = parseJson(text)
    if (isRecord(answer) && answer.ok === true) return answer.result
    throw failureOf(method, status, isRecord(answer) ? answer : {})
  }
}

function failureOf(method: string, status: number, answer: Record<string, unknown>): Error {
  const { description, parameters } = answer
  const reason = isText(description) ? description : `status ${status}`
  if (isRecord(parameters) && isNumber(parameters.retry_after)) {
    return new BusyError(`Telegram is busy: ${reason}`, parameters.retry_after * 1_000)
  }
  if (!isBoolean(answer.ok)) return new Error(`Telegram gave no proper answer: ${reason}`)
  const isSending = method.startsWith('send')
  if (status === 401 || (status === 404 && method === 'getMe')) {
    // An answer waits until the user has renewed the token.
    return new (isSending ? Error : FinalError)(`Telegram does not accept the bot's token: ${reason}`)
  }
  // The person has blocked the bot, or the group is gone.
  const isRefused = isSending && [400, 403, 404, 413].includes(status)
  return new (isRefused ? FinalError : Error)(`Telegram refused: ${reason}`)
}
