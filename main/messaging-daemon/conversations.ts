/**
 * From a message to its answer. What is still to be done stands in the database, so a restart goes on where it was: a message is
 * stored before the service hears that it has arrived, and an answer before it is sent.
 */
import { randomUUID } from 'node:crypto'
import {
  disarmAttachmentMarkers,
  type MarkedAttachment,
  parseAttachmentMarkers,
} from '../../window-bridge/attachment-markers.ts'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import type {
  ExternalChannelAccount,
  ExternalChannelMessage,
  ExternalChannelStore,
  MessageDirection,
} from '../channels/external/external-channel-store.ts'
import type { ExternalMessageEnvelope } from '../messaging/daemon-contract.ts'
import type { Accounts } from './accounts.ts'
import type { BridgeClient } from './bridge-client.ts'
import { BusyError, type Connector, FinalError, type InboundMessage, joinParts, type MessagePart } from './connector.ts'
import type { Downloads } from './downloads.ts'
import { nameOfFile, readOutgoingFile } from './outgoing-file.ts'
import { createRetryTimes, pause } from './pause.ts'
import type { Admission, Peers } from './peers.ts'
import { splitText } from './split-text.ts'

/** For a database that is locked, or a disk that is full. */
const RETRY_MS = 30_000
/** From then on, an "in an hour" or a "tomorrow" may mean another time. */
const LATE_MS = 600_000
/** The app does not wait much longer for the daemon's end. */
const LAST_SEND_TIMEOUT_MS = 1_000

const UNREACHABLE = 'Tarvio is not running on your computer right now, so please send this again once it is open.'
const INTERRUPTED = 'I was interrupted before I could answer, so please send your message again.'
const FAILED =
  'I could not answer that. Please try again in a minute. If it fails again, have a look at Tarvio on your computer.'
const STOPPED =
  'I have stopped. Please check what is done already. Agents that are at work go on: to stop one as well, write "Stop" and its name.'
const unsentText = (file: string) => `The file ${file} could not be sent here.`
const invitationText = (code: string) =>
  `To talk to Tarvio, type the code ${code} into Tarvio on the computer, under Settings → Connections. It is valid for one hour.`

const STOP =
  /^[^\p{L}\p{N}]*(?:stopp?|halt|cancel|abort)(?:[^\p{L}\p{N}]+(?:it|that|this|all|everything|now|please))*[^\p{L}\p{N}]*$/iu
/** In a group, the bot is mentioned with it. */
const MENTION = /@\w+/g

type Dependencies = {
  store: ExternalChannelStore
  peers: Peers
  accounts: () => Pick<Accounts, 'whenConnected'>
  bridge: Pick<BridgeClient, 'waitUntilAlive' | 'ask'>
  downloads: Downloads
  now: () => number
  log: (message: string) => void
}

type Invitation = NonNullable<Admission['invitation']>
/** What `media_json` holds of a message that came in. */
type Stored = Pick<InboundMessage, 'sentAt' | 'repliedTo' | 'files' | 'parts'> & {
  peer: NonNullable<ExternalMessageEnvelope['peer']>
}

export class Conversations {
  readonly #dependencies: Dependencies
  readonly #working = new Set<string>()
  readonly #ending = new AbortController()
  /** What the app is at work on. */
  readonly #asked = new Map<ExternalChannelMessage, AbortController>()
  readonly #sending = new Set<Promise<void>>()
  /** On a full disk it can't be noted that an answer was sent, and it must not be sent again and again. */
  readonly #sentIds = new Set<string>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Goes on with what an earlier run of the daemon has left. */
  resume(): void {
    for (const { accountId, threadKey, direction } of this.#dependencies.store.listOpenThreads()) {
      this.#work(accountId, threadKey, direction)
    }
  }

  /** Returns when the message is stored. */
  receive(account: ExternalChannelAccount, connector: Connector, message: InboundMessage): void {
    const { store, peers, now } = this.#dependencies
    if (message.change) {
      this.#change(account.id, message)
      return
    }
    const { isAdmitted, invitation } = peers.admit(account, message)
    if (invitation) void this.#invite(account.id, connector, message.threadKey, invitation)
    if (!isAdmitted) return
    const { sourceId, threadKey, person, group, text, sentAt, repliedTo, files, parts } = message
    // In a group, whoever answers has to know who is speaking.
    const displayName = [person.name, group?.name].filter(Boolean).join(' in ')
    const peer = { isGroup: group !== null, ...(displayName && { displayName }) }
    const more = { ...(sentAt && { sentAt }), ...(repliedTo && { repliedTo }), ...(parts && { parts }) }
    const stored: Stored = { files, peer, ...more }
    const record: ExternalChannelMessage = {
      ...newMessage(account.id, threadKey, sourceId, now()),
      peerId: person.id,
      direction: 'in',
      text,
      mediaJson: JSON.stringify(stored),
    }
    if (!store.insertNewMessage(record)) return
    // It can't wait for its turn, or the computer would first finish what it is to stop.
    if (STOP.test(text.replace(MENTION, ' ')) && this.#stopWorkBefore(record)) this.#reply(record, STOPPED)
    else this.#work(account.id, threadKey, 'in')
  }

  /** Of the same person. False when there was nothing to stop. */
  #stopWorkBefore({ id, accountId, threadKey, peerId }: ExternalChannelMessage): boolean {
    const { store } = this.#dependencies
    const open = store
      .listMessages(accountId, threadKey)
      .filter(
        (other) => other.direction === 'in' && !other.brainSessionId && other.peerId === peerId && other.id !== id,
      )
    for (const other of open) this.#takeBack(other.id)
    return open.length > 0
  }

  /** What is edited too late has been read already. What is deleted is also stopped. */
  #change(accountId: string, { threadKey, sourceId, text, change, parts }: InboundMessage): void {
    if (change === 'edited') {
      for (const part of parts ?? [{ sourceId, text }]) this.#edit(accountId, threadKey, part)
      return
    }
    this.#takeBack(idOf(accountId, threadKey, sourceId))
  }

  #takeBack(id: string) {
    this.#dependencies.store.changeWaitingMessage(id, null)
    for (const [asked, work] of this.#asked) if (asked.id === id) work.abort()
  }

  /** It may be a part of a longer message, whose others stay as they are. */
  #edit(accountId: string, threadKey: string, { sourceId, text }: MessagePart) {
    const { store } = this.#dependencies
    for (const { id, mediaJson } of store.listMessages(accountId, threadKey)) {
      const stored: Partial<Stored> = JSON.parse(mediaJson)
      const part = stored.parts?.find((known) => known.sourceId === sourceId)
      if (!stored.parts || !part) continue
      part.text = text
      return store.changeWaitingMessage(id, joinParts(stored.parts), JSON.stringify(stored))
    }
    store.changeWaitingMessage(idOf(accountId, threadKey, sourceId), text)
  }

  /** Ends the work on messages of those who may talk no more: they may have told the app to do things on this computer. */
  stopForbidden(): void {
    for (const [{ accountId, peerId, threadKey }, work] of this.#asked) {
      if (!this.#dependencies.peers.mayTalk(accountId, peerId, threadKey)) work.abort()
    }
  }

  /** Tells a conversation something that nobody has just asked for. */
  async push(accountId: string, threadKey: string, text: string): Promise<Result> {
    const { store, peers } = this.#dependencies
    const [last] = store.listMessages(accountId, threadKey, 1)
    if (!last) return { ok: false, error: 'unknown-thread' }
    if (!peers.mayTalk(accountId, last.peerId, threadKey)) return { ok: false, error: 'peer-not-paired' }
    // What an agent has read may name a file; nobody has asked for one.
    const notice = disarmAttachmentMarkers(text, () => false)
    for (const message of this.#piecesOf(notice, last, null)) store.insertMessage(message)
    this.#work(accountId, threadKey, 'out')
    return { ok: true }
  }

  /** What is on its way arrives and is noted as sent, or it would be sent again after the next start. */
  async close(): Promise<void> {
    this.#ending.abort()
    await Promise.race([Promise.allSettled(this.#sending), pause(LAST_SEND_TIMEOUT_MS)])
  }

  async #invite(accountId: string, connector: Connector, threadKey: string, { applicant, code }: Invitation) {
    const { peers, log } = this.#dependencies
    try {
      if (applicant.isGroup) await connector.send(threadKey, invitationText(code))
      else await connector.sendToPerson(applicant.peerId, invitationText(code))
    } catch (error) {
      peers.withdrawCode(accountId, applicant.peerId)
      log(`[${accountId}] a pairing code could not be sent: ${errorMessage(error)}`)
    }
  }

  /** One message of a conversation after the other; the conversations go on side by side. */
  async #work(accountId: string, threadKey: string, direction: MessageDirection) {
    const { store, log } = this.#dependencies
    const key = `${direction} ${accountId} ${threadKey}`
    if (this.#working.has(key) || this.#ending.signal.aborted) return
    this.#working.add(key)
    try {
      while (!this.#ending.signal.aborted) {
        const message = store.nextOpenMessage(accountId, threadKey, direction)
        if (!message) return
        if (direction === 'in') await this.#answer(message)
        else await this.#send(message)
      }
    } catch (error) {
      log(`[${accountId}] a conversation has to pause: ${errorMessage(error)}`)
      setTimeout(() => void this.#work(accountId, threadKey, direction), RETRY_MS).unref()
    } finally {
      this.#working.delete(key)
    }
  }

  async #answer(message: ExternalChannelMessage) {
    const { store, peers, accounts, downloads, bridge } = this.#dependencies
    const { id, accountId, threadKey } = message
    if (!peers.mayTalk(accountId, message.peerId, threadKey)) return store.closeMessage(id, sessionOf(message))
    // It may have done things already, so it is not carried out again.
    if (message.brainRunId) return this.#reply(message, INTERRUPTED)

    const { files, peer, sentAt = Infinity, repliedTo } = JSON.parse(message.mediaJson) as Stored
    const media = files.length > 0 ? await downloads.fetchAll(await accounts().whenConnected(accountId), files) : []
    const isAlive = await bridge.waitUntilAlive()
    if (this.#ending.signal.aborted) return
    const text = store.getMessageText(id)
    const isWanted = text !== null && peers.mayTalk(accountId, message.peerId, threadKey)
    if (!isWanted) return store.closeMessage(id, sessionOf(message))
    if (!isAlive) return this.#reply(message, UNREACHABLE)
    const [connector, account] = accountId.split(':') as [ExternalMessageEnvelope['connector'], string]
    const runId = randomUUID()
    store.markHandedOver(id, runId)
    const work = new AbortController()
    this.#asked.set(message, work)
    const envelope = {
      connector,
      accountId: account,
      threadKey,
      sourceMessageId: message.sourceMessageId!,
      text,
      media,
      peer,
      ...(this.#dependencies.now() - sentAt > LATE_MS && { sentAt }),
      // A file that stands there is named by others, and must not be sent.
      earlier: (repliedTo ? [repliedTo] : this.#listNoticesBefore(message)).map((earlier) =>
        disarmAttachmentMarkers(earlier, () => false),
      ),
    }
    const answer = await this.#ask(envelope, work.signal).finally(() => this.#asked.delete(message))
    if (work.signal.aborted) return store.closeMessage(id, sessionOf(message)) // nobody waits for it any more
    this.#reply({ ...message, brainRunId: runId }, answer)
  }

  /** What the person was told since they last wrote. Whoever answers knows nothing of it, and a "yes" may be meant for it. */
  #listNoticesBefore({ id, accountId, threadKey }: ExternalChannelMessage): string[] {
    const latest = this.#dependencies.store.listMessages(accountId, threadKey)
    const before = latest.slice(latest.findIndex((message) => message.id === id) + 1)
    const lastWritten = before.findIndex(({ direction }) => direction === 'in')
    const since = lastWritten < 0 ? before : before.slice(0, lastWritten)
    const notices = since.filter(({ replyToSourceId }) => replyToSourceId === null)
    return notices.flatMap(({ text }) => text ?? []).reverse()
  }

  /** What the app says of its failures is for its user, not for a phone. */
  async #ask(envelope: ExternalMessageEnvelope, signal: AbortSignal): Promise<string> {
    const answer = await this.#dependencies.bridge.ask(envelope, signal)
    if (answer.ok) return answer.text
    this.#dependencies.log(`[${envelope.connector}] no answer, ${answer.reason}: ${answer.error}`)
    return answer.reason === 'interrupted' ? INTERRUPTED : FAILED
  }

  #reply(message: ExternalChannelMessage, text: string) {
    const { store } = this.#dependencies
    store.closeMessage(message.id, sessionOf(message), this.#piecesOf(text, message, message.sourceMessageId))
    this.#work(message.accountId, message.threadKey, 'out')
  }

  #piecesOf(
    text: string,
    { accountId, threadKey, peerId, brainRunId }: ExternalChannelMessage,
    replyToSourceId: string | null,
  ): ExternalChannelMessage[] {
    const { cleanText, attachments } = parseAttachmentMarkers(text)
    const create = (piece: string | null, files: MarkedAttachment[]): ExternalChannelMessage => ({
      ...newMessage(accountId, threadKey, randomUUID(), this.#dependencies.now()),
      ...{ peerId, direction: 'out', replyToSourceId, brainRunId, text: piece, mediaJson: JSON.stringify(files) },
    })
    return [
      ...splitText(cleanText, MAX_TEXT_LENGTHS[accountId.split(':', 1)[0]!] ?? 4_000).map((piece) => create(piece, [])),
      ...attachments.map((attachment) => create(null, [attachment])),
    ]
  }

  async #send(message: ExternalChannelMessage) {
    const { store, peers, accounts, log } = this.#dependencies
    const { id, accountId, threadKey, peerId } = message
    const { signal } = this.#ending
    const retryTimes = createRetryTimes()
    while (!this.#sentIds.has(id)) {
      const connector = await accounts().whenConnected(accountId)
      if (signal.aborted) return
      if (!peers.mayTalk(accountId, peerId, threadKey)) break
      const sending = this.#deliver(connector, message)
      this.#sending.add(sending)
      try {
        await sending
        this.#sentIds.add(id)
      } catch (error) {
        log(`[${accountId}] an answer was not sent: ${errorMessage(error)}`)
        if (error instanceof FinalError) break
        await pause(Math.max(retryTimes.next(), error instanceof BusyError ? error.retryAfterMs : 0), signal)
      } finally {
        this.#sending.delete(sending)
      }
    }
    store.closeMessage(id, sessionOf(message))
    this.#sentIds.delete(id)
  }

  async #deliver(connector: Connector, { accountId, threadKey, text, mediaJson }: ExternalChannelMessage) {
    const [attachment] = JSON.parse(mediaJson) as MarkedAttachment[]
    if (!attachment) return connector.send(threadKey, text ?? '')
    try {
      await connector.sendFile(threadKey, await readOutgoingFile(attachment))
    } catch (error) {
      if (!(error instanceof FinalError)) throw error
      this.#dependencies.log(`[${accountId}] a file was not sent: ${errorMessage(error)}`)
      await connector.send(threadKey, unsentText(nameOfFile(attachment)))
    }
  }
}

/** What the services take as one message. */
const MAX_TEXT_LENGTHS: Record<string, number> = { telegram: 4_096, slack: 4_000, whatsapp: 60_000 }

function idOf(accountId: string, threadKey: string, sourceMessageId: string): string {
  return `${accountId}:${threadKey}:${sourceMessageId}`
}

function newMessage(accountId: string, threadKey: string, sourceMessageId: string, receivedAt: number) {
  return {
    id: idOf(accountId, threadKey, sourceMessageId),
    accountId,
    threadKey,
    sourceMessageId,
    receivedAt,
    replyToSourceId: null,
    brainSessionId: null,
    brainRunId: null,
  }
}

/** The tab of the main chat that the conversation goes on in. */
function sessionOf({ accountId, threadKey }: ExternalChannelMessage): string {
  return `external:${accountId}:${threadKey}`
}
