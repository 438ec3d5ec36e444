/** What the app and the messaging daemon, which is a program of its own, must agree on. */
import { join } from 'node:path'
import { isBoolean, isNumber, isRecord, isText, listOf, oneOf, orAbsent, recordOf } from '../../window-bridge/shapes.ts'

/** Where the daemon takes orders of the app. */
export const DAEMON_PORT = 18_791
export const DAEMON_ADDRESS = `http://127.0.0.1:${DAEMON_PORT}`
/** Where the app takes messages of the daemon. */
export const EXTERNAL_BRIDGE_PORT = 18_792

export const DAEMON_ENTRY_FILE = 'main/messaging-daemon/index.ts'

export function messagingDownloadsFolder(userDataFolder: string): string {
  return join(userDataFolder, 'connectors', 'downloads')
}

export type MessagingConnector = 'telegram' | 'whatsapp' | 'slack'

export type ExternalMediaItem = {
  /** "image", "audio", "video" or "doc". */
  kind: string
  /** As the sender named it. */
  filename?: string
  /** Missing when the file could not be downloaded. */
  filePath?: string
  mimeType?: string
}

/** A message from outside, as the daemon hands it over. */
export type ExternalMessageEnvelope = {
  connector: MessagingConnector
  accountId: string
  threadKey: string
  sourceMessageId?: string
  /** Only of a message that comes late, as after a night in which the computer slept. */
  sentAt?: number
  text?: string
  media?: ExternalMediaItem[]
  /** What the writer was shown before, and may mean. */
  earlier?: string[]
  /** Who writes, or where. */
  peer?: { isGroup?: boolean; displayName?: string }
}

export const isExternalMessageEnvelope = recordOf<ExternalMessageEnvelope>({
  connector: oneOf('telegram', 'whatsapp', 'slack'),
  accountId: isText,
  threadKey: isText,
  sourceMessageId: orAbsent(isText),
  sentAt: orAbsent(isNumber),
  text: orAbsent(isText),
  media: orAbsent(
    listOf(
      recordOf<ExternalMediaItem>({
        kind: isText,
        filename: orAbsent(isText),
        filePath: orAbsent(isText),
        mimeType: orAbsent(isText),
      }),
    ),
  ),
  earlier: orAbsent(listOf(isText)),
  peer: orAbsent(
    recordOf<{ isGroup?: boolean; displayName?: string }>({
      isGroup: orAbsent(isBoolean),
      displayName: orAbsent(isText),
    }),
  ),
})

export function readEnvelope(body: unknown): ExternalMessageEnvelope | null {
  return isRecord(body) && isExternalMessageEnvelope(body.envelope) ? body.envelope : null
}
