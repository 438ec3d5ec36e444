/**
 * By which name each coding CLI knows the conversations from outside. Each thread has a conversation of its own, so that nobody
 * gets to read what somebody else has written.
 */
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../../files/json-record-file.ts'

export class CliThreads {
  readonly #file: JsonRecordFile
  readonly #cli: string

  /** The file belongs to the account that is signed in. */
  constructor(file: JsonRecordFile, cli: string) {
    this.#file = file
    this.#cli = cli
  }

  find(threadKey: string): string | null {
    const conversation = this.#conversations()[threadKey]
    return isText(conversation) ? conversation : null
  }

  /** With null, the next message begins a new one. */
  save(threadKey: string, conversation: string | null): void {
    if (this.find(threadKey) === conversation) return
    this.#file.updateIfPossible({ [this.#cli]: { ...this.#conversations(), [threadKey]: conversation } })
  }

  #conversations(): Record<string, unknown> {
    const conversations = this.#file.read()[this.#cli]
    return isRecord(conversations) ? conversations : {}
  }
}
