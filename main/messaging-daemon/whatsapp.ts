/**
 * The user's own WhatsApp number, to which this computer is linked as a further device. Tarvio's chat there is "Message yourself";
 * of all other chats nothing is read, stored or answered.
 */
import type { IncomingMessage } from 'node:http'
import type { Agent as HttpsAgent } from 'node:https'
import {
  type AnyMessageContent,
  type AuthenticationCreds,
  type ConnectionState,
  DisconnectReason,
  downloadMediaMessage,
  fetchLatestWaWebVersion,
  jidNormalizedUser,
  makeWASocket,
  normalizeMessageContent,
  proto,
  type WAMessage,
  type WASocket,
  type WAVersion,
} from 'baileys'
import { webSocketAgent } from '../../desktop/user-proxy.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { MAX_FILE_BYTES } from '../files/read-file-bytes.ts'
import type { CredStore } from '../messaging/credential-store.ts'
import { outsideAddress } from '../outside-address.ts'
import {
  type Connector,
  type ConnectorHost,
  FinalError,
  type InboundFile,
  type InboundMessage,
  markForwarded,
  type OutgoingFile,
} from './connector.ts'
import { pause } from './pause.ts'
import { SINGLE_STARS, writeServiceMarkup } from './service-markup.ts'
import { createAnswerId, withoutAnswered } from './whatsapp-answer-ids.ts'
import { whatsAppFile } from './whatsapp-file.ts'
import { readWhatsAppCredentials, saveWhatsAppCredentials, WhatsAppKeys } from './whatsapp-keys.ts'

const SERVER = 'wss://web.whatsapp.com/ws/chat'
const SECOND_MS = 1_000
/** After a sleep or in another network nobody answers a goodbye, for which the library would wait half a minute. */
const GOODBYE_TIMEOUT_MS = 1_000
/** Longer than the library needs to notice that the connection is gone. */
const CONFIRMATION_TIMEOUT_MS = 90_000
/** The server has refused the version that the library was made for. */
const OUTDATED = 405

/** The library would log what people write. */
const SILENT = {
  level: 'silent',
  child: () => SILENT,
  ...{ trace() {}, debug() {}, info() {}, warn() {}, error() {} },
}

type Dependencies = { credentials: CredStore; keysPath: string; log: (message: string) => void }

export class WhatsAppConnector implements Connector {
  readonly #dependencies: Dependencies
  #connection: { socket: WASocket; ended: Promise<void> } | null = null
  #version: WAVersion | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async run(host: ConnectorHost, signal: AbortSignal): Promise<void> {
    const { credentials, keysPath, log } = this.#dependencies
    const creds = await readWhatsAppCredentials(credentials)
    if (signal.aborted) return
    const keys = new WhatsAppKeys(keysPath, log)
    const address = outsideAddress(SERVER)
    const socket = makeWASocket({
      auth: { creds, keys },
      waWebSocketUrl: address,
      agent: webSocketAgent(address) as HttpsAgent, // the library's type knows no other kind
      logger: SILENT,
      ...(this.#version && { version: this.#version }),
      syncFullHistory: false,
      shouldSyncHistoryMessage: () => false,
      // Sent on connecting, one would come after all that was written while this computer was away, as if it had answered that.
      emitOwnEvents: false,
      markOnlineOnConnect: false, // or the phone would show no notifications any more
      shouldIgnoreJid: (jid) => creds.me !== undefined && !isOwnChat(jid, creds),
    })
    const ended = Promise.withResolvers<void>()
    this.#connection = { socket, ended: ended.promise }
    const stop = () => ended.resolve()
    signal.addEventListener('abort', stop)
    // Saved in order, and before the connection counts as ended: the keys would no longer fit.
    let lastSave = Promise.resolve()
    socket.ev.on('creds.update', () => {
      lastSave = lastSave.then(() => saveWhatsAppCredentials(credentials, creds)).catch(ended.reject)
    })
    const receive = (messages: WAMessage[], change?: InboundMessage['change']) => {
      try {
        for (const message of messages) this.#receive(message, creds, host, change)
      } catch (error) {
        ended.reject(new Error(errorMessage(error)))
      }
    }
    socket.ev.on('messages.upsert', ({ messages }) => receive(withoutAnswered(messages)))
    socket.ev.on('messages.update', (changes) => {
      for (const { key, update } of changes) {
        if (update.message === undefined) continue // only a tick, say
        receive([{ key, message: update.message }], update.message ? 'edited' : 'deleted')
      }
    })
    socket.ev.on('connection.update', (update) => {
      if (update.qr) host.pairing(update.qr)
      if (update.connection === 'open') host.connected(creds.me?.name ?? creds.me?.notify ?? null)
      if (update.connection === 'close') void this.#explainEnd(update, creds).then(ended.resolve, ended.reject)
    })
    // The library would wait for ever.
    socket.ws.on('unexpected-response', (_request, { statusCode }: IncomingMessage) =>
      ended.reject(new Error(`WhatsApp has refused the connection: status ${statusCode}`)),
    )
    try {
      await ended.promise
    } finally {
      signal.removeEventListener('abort', stop)
      this.#connection = null
      await lastSave
      const end = Promise.resolve(socket.end(undefined)).catch(() => {})
      await Promise.race([end, pause(GOODBYE_TIMEOUT_MS)])
      keys.close()
    }
  }

  send(threadKey: string, text: string): Promise<void> {
    return this.#sendContent(threadKey, { text: writeServiceMarkup(text, SINGLE_STARS), linkPreview: null })
  }

  async sendFile(threadKey: string, file: OutgoingFile): Promise<void> {
    if (!this.#connection) throw new Error('WhatsApp is not connected')
    // What the upload fails with does not tell whether another try would help, and the next answers wait.
    await this.#sendContent(threadKey, whatsAppFile(file)).catch((error) => {
      throw new FinalError(errorMessage(error))
    })
  }

  sendToPerson(personId: string, text: string): Promise<void> {
    return this.send(personId, text)
  }

  async download(reference: string): Promise<Uint8Array> {
    const message = proto.Message.decode(Buffer.from(reference, 'base64'))
    return downloadMediaMessage({ key: {}, message }, 'buffer', {})
  }

  /** Fails where the connection breaks before the server has confirmed it: an answer would be lost in a dead one. */
  async #sendContent(threadKey: string, content: AnyMessageContent) {
    if (!this.#connection) throw new Error('WhatsApp is not connected')
    const { socket, ended } = this.#connection
    const messageId = createAnswerId()
    const confirmed = socket.waitForMessage(messageId, CONFIRMATION_TIMEOUT_MS)
    const lost = ended.then(() => Promise.reject(new Error('The connection to WhatsApp has ended')))
    await Promise.race([Promise.all([socket.sendMessage(threadKey, content, { messageId }), confirmed]), lost])
  }

  #receive(message: WAMessage, creds: AuthenticationCreds, host: ConnectorHost, change?: InboundMessage['change']) {
    const { remoteJid, id } = message.key
    if (!remoteJid || !id || !isOwnChat(remoteJid, creds)) return
    const content = normalizeMessageContent(message.message)
    const read = content ? readContent(content) : change === 'deleted' ? { text: '', files: [] } : null
    if (!read) return
    const me = jidNormalizedUser(creds.me!.id)
    host.receive({
      sourceId: id,
      ...(message.messageTimestamp && { sentAt: Number(message.messageTimestamp) * SECOND_MS }),
      threadKey: me,
      person: { id: me, name: creds.me?.name ?? null },
      group: null,
      ...read,
      ...(change && { change }),
    })
  }

  /** Returns when all is well and the connection only has to be made anew. */
  async #explainEnd({ lastDisconnect }: Partial<ConnectionState>, { me }: AuthenticationCreds): Promise<void> {
    const error = lastDisconnect?.error as (Error & { output?: { statusCode?: number } }) | undefined
    const code = error?.output?.statusCode
    if (code === DisconnectReason.restartRequired) return
    if (code === DisconnectReason.loggedOut) throw new FinalError('WhatsApp: logged-out. Pair this computer again.')
    if (code === DisconnectReason.connectionReplaced) {
      throw new FinalError('Another program has taken over this link to WhatsApp.')
    }
    if (!me && code === DisconnectReason.timedOut) {
      throw new FinalError('Unauthorized: the code was not scanned in time. Close this and try again.')
    }
    if (code === OUTDATED) this.#version = (await fetchLatestWaWebVersion()).version
    throw new Error(`WhatsApp has closed the connection: ${error ? errorMessage(error) : 'without a reason'}`)
  }
}

/** The same number has two names. */
function isOwnChat(jid: string, { me }: AuthenticationCreds): boolean {
  return me !== undefined && [me.id, me.lid].some((own) => own && jidNormalizedUser(own) === jidNormalizedUser(jid))
}

function readContent(content: proto.IMessage): Pick<InboundMessage, 'text' | 'repliedTo' | 'files'> | null {
  const { extendedTextMessage, imageMessage, audioMessage, videoMessage, documentMessage } = content
  const media = [
    ['image', imageMessage],
    ['audio', audioMessage],
    ['video', videoMessage],
    ['doc', documentMessage],
  ] as const
  const files = media.flatMap(([kind, file]): InboundFile[] => {
    if (!file) return []
    const filename = documentMessage?.fileName
    const isSmallEnough = Number(file.fileLength ?? 0) <= MAX_FILE_BYTES
    const isPicture = kind === 'doc' && file.mimetype?.startsWith('image/') // sent so to keep its quality
    return [
      {
        kind: isPicture ? 'image' : kind,
        ...(filename && { filename }),
        ...(file.mimetype && { mimeType: file.mimetype }),
        ...(isSmallEnough && { reference: Buffer.from(proto.Message.encode(content).finish()).toString('base64') }),
      },
    ]
  })
  const captions = [imageMessage?.caption, videoMessage?.caption, documentMessage?.caption]
  const text =
    [content.conversation, extendedTextMessage?.text, ...captions, describeShared(content)].find(Boolean) ?? ''
  if (!text && files.length === 0) return null
  const replies = [extendedTextMessage, imageMessage, audioMessage, videoMessage, documentMessage]
  const context = replies.find((reply) => reply?.contextInfo)?.contextInfo
  const quote = normalizeMessageContent(context?.quotedMessage)
  const repliedTo = quote && readContent(quote)?.text
  return { text: context?.isForwarded ? markForwarded(text) : text, ...(repliedTo && { repliedTo }), files }
}

function describeShared({ locationMessage: place, contactMessage: contact }: proto.IMessage): string {
  if (contact) return `Contact: ${contact.displayName}\n${contact.vcard}`
  if (!place) return ''
  const { name, address, degreesLatitude, degreesLongitude } = place
  return `Location: ${[name, address, degreesLatitude, degreesLongitude].filter(Boolean).join(', ')}`
}
