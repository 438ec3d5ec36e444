import { close, closeSync, fdatasync, ftruncateSync, openSync, writeSync } from 'node:fs'
import { AFTER_MESSAGES } from './session-text.ts'

type Addition = {
  /** Takes the place of the head in the file, which has the same length. */
  head: Buffer
  messages: Buffer
  /** Where the last message in the file ends. */
  end: number
}

/** Leaves the file as it was when it throws, for example because the disk is full. */
export function appendToSession(path: string, { head, messages, end }: Addition): void {
  const file = openSync(path, 'r+')
  try {
    writeAt(file, end, Buffer.concat([messages, Buffer.from(AFTER_MESSAGES)]))
    writeAt(file, 0, head)
  } catch (error) {
    try {
      ftruncateSync(file, end)
      writeAt(file, end, Buffer.from(AFTER_MESSAGES))
    } finally {
      closeSync(file)
    }
    throw error
  }
  // From here on the system has the text, whatever happens to the app. The disk gets it in its own time.
  fdatasync(file, () => close(file))
}

function writeAt(file: number, position: number, bytes: Buffer) {
  for (let written = 0; written < bytes.length; ) {
    written += writeSync(file, bytes, written, bytes.length - written, position + written)
  }
}
