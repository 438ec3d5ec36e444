/**
 * What a session that lives on knows of its tab's conversation, in which other models may have answered meanwhile. The pages tell
 * the latest messages before each prompt, each as a paragraph that begins with who spoke.
 */
const WENT_BACK =
  'The user has gone back in this conversation, and whatever is missing here no longer counts. Files that you have changed since are as you left them.'
const NOTHING_LEFT = '(It begins anew with their next message.)'

export class KnownConversation {
  #told: string[]
  /** The session has answered a prompt since then. */
  #hasAnswered = false

  constructor(digest: string) {
    this.#told = messagesIn(digest)
  }

  /** What was said since the session's own last answer, mostly nothing. From now on the session knows it. */
  takeNews(digest: string): string {
    const messages = messagesIn(digest)
    const { news, isContinued } = this.#newsIn(messages)
    // Its own turn is gone, or another version of an earlier one is shown.
    const hasGoneBack = this.#hasAnswered && (isContinued ? !news.length : messages[0] === this.#told[0])
    const ownTurn = isContinued && this.#hasAnswered ? lengthOfTurn(news) : 0
    this.#told = messages
    this.#hasAnswered = true
    if (hasGoneBack) return [WENT_BACK, digest || NOTHING_LEFT].join('\n\n')
    return news.slice(ownTurn).join('\n\n')
  }

  /** The digest has a beginning of its own, because it holds only so many messages. */
  #newsIn(messages: string[]): { news: string[]; isContinued: boolean } {
    const told = this.#told
    const start = told.findIndex((_, at) =>
      messages.every((message, index) => index >= told.length - at || message === told[at + index]),
    )
    if (start < 0) return { news: messages, isContinued: told.length === 0 }
    return { news: messages.slice(told.length - start), isContinued: true }
  }
}

function messagesIn(digest: string): string[] {
  return digest ? digest.split(/\n\n(?=User: |Assistant: |\[Tool: )/) : []
}

/** Up to the next prompt. */
function lengthOfTurn(messages: string[]): number {
  const next = messages.findIndex((message, at) => at > 0 && message.startsWith('User: '))
  return next < 0 ? messages.length : next
}
