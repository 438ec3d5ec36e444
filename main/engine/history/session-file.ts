/** Writes the file of a conversation, whole or only what is new. Both answer where the last message ends in it. */
import { close, closeSync, fdatasync, ftruncateSync, openSync, writeSync } from 'node:fs'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { MainChatMessage } from '../main-chat-session.ts'
import { AFTER_MESSAGES, writeMessage } from './session-text.ts'

export function writeSessionFile(path: string, head: Buffer, messages: readonly MainChatMessage[]): number {
  const text = Buffer.concat([head, Buffer.from(messages.map(writeMessage).join(',') + AFTER_MESSAGES)])
  writeFileAtomically(path, text)
  return text.length - AFTER_MESSAGES.length
}

/**
 * `end` is where the last message ends that the file holds, and `head` is as long as the one in the file. When it throws, for
 * example because the disk is full, the file is as it was.
 */
export function appendToSessionFile(
  path: string,
  head: Buffer,
  messages: readonly MainChatMessage[],
  end: number,
): number {
  const added = Buffer.from(messages.map((message) => `,${writeMessage(message)}`).join('') + AFTER_MESSAGES)
  const file = openSync(path, 'r+')
  try {
    writeAt(file, end, added)
    writeAt(file, 0, head)
  } catch (error) {
    try {
      // In this order, since a full disk may have no room for what was given back to it.
      writeAt(file, end, Buffer.from(AFTER_MESSAGES))
      ftruncateSync(file, end + AFTER_MESSAGES.length)
    } finally {
      closeSync(file)
    }
    throw error
  }
  // The system has the text now, whatever happens to the app. The disk gets it without anybody waiting.
  fdatasync(file, () => close(file))
  return end + added.length - AFTER_MESSAGES.length
}

function writeAt(file: number, position: number, bytes: Buffer) {
  for (let written = 0; written < bytes.length; ) {
    written += writeSync(file, bytes, written, bytes.length - written, position + written)
  }
}
