/** What the services have in common for the rest of the daemon. */
import type { MarkedAttachment } from '../../window-bridge/attachment-markers.ts'
import { quoted } from '../model-text/quoted.ts'

export type InboundFile = {
  kind: 'image' | 'audio' | 'video' | 'doc'
  /** As the sender named it. */
  filename?: string
  mimeType?: string
  /** By which the service hands it out, also after a restart. Missing where it may not be fetched. */
  reference?: string
}

export type InboundMessage = {
  /** The service's own id, the same when it repeats the message. */
  sourceId: string
  /** By the service's clock. */
  sentAt?: number
  /** The conversation that the answer goes to. In a group, the group's id and a colon may stand before it. */
  threadKey: string
  person: { id: string; name: string | null }
  /** null where only this person reads along. */
  group: { id: string; name: string | null; isMentioned: boolean } | null
  /** Of a team chat. */
  workspaceId?: string
  text: string
  /** Of an earlier message that this one answers to. */
  repliedTo?: string
  files: InboundFile[]
  /** The messages that it was sent as, where they are several, such as a long text that the phone has cut. */
  parts?: MessagePart[]
  /** Set when the person has changed or deleted a message that they sent earlier. */
  change?: 'edited' | 'deleted'
}

export type MessagePart = Pick<InboundMessage, 'sourceId' | 'text'>

export function joinParts(parts: MessagePart[]): string {
  return parts.flatMap(({ text }) => text || []).join('\n')
}

/** What others have written or recorded and the person passes on is no order of theirs. */
export function markForwarded(text: string): string {
  return quoted('forwarded_message', text || 'What is attached comes from somebody else.')
}

/** A file that belongs to an answer. */
export type OutgoingFile = {
  kind: MarkedAttachment['kind']
  name: string
  caption: string
  bytes: Uint8Array<ArrayBuffer>
}

/** What a connector reports while it serves an account. */
export type ConnectorHost = {
  /** Connected, as this bot or account. */
  connected(displayName: string | null): void
  /** The service has answered. */
  succeeded(): void
  /** A phone has to scan this text first. */
  pairing(code: string): void
  /** Returns when the message is stored and can be confirmed to the service. */
  receive(message: InboundMessage): void
}

export interface Connector {
  /**
   * Serves the account until the signal ends it, and throws when the connection breaks. Returns when the service only wants to
   * be connected anew.
   */
  run(host: ConnectorHost, signal: AbortSignal): Promise<void>
  send(threadKey: string, text: string): Promise<void>
  sendFile(threadKey: string, file: OutgoingFile): Promise<void>
  /** Where nobody else reads it. */
  sendToPerson(personId: string, text: string): Promise<void>
  download(reference: string): Promise<Uint8Array>
}

/** Trying again would not help: the user has to do something first. */
export class FinalError extends Error {}

/** The service has said when to come back. */
export class BusyError extends Error {
  readonly retryAfterMs: number

  constructor(message: string, retryAfterMs: number) {
    super(message)
    this.retryAfterMs = retryAfterMs
  }
}
