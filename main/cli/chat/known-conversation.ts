/**
 * What a session that lives on knows of its tab's conversation, in which other models may have answered meanwhile. Before each
 * prompt, the pages tell the latest messages, each as a paragraph that begins with who spoke, and name all prompts of the user.
 */
const WENT_BACK =
  'The user has gone back in this conversation, and whatever is missing here no longer counts. Files that you have changed since are as you left them.'
const NOTHING_LEFT = '(It begins anew with their next message.)'

export class KnownConversation {
  /** It knows what followed them, too. */
  #prompts: Set<string>
  #latest = ''

  /** The last of `prompts`, here and below, is the one that follows. */
  constructor(prompts: string[]) {
    this.#prompts = new Set(prompts.slice(0, -1))
  }

  /** What was said since, mostly nothing. From now on the session knows it. */
  takeNews(digest: string, prompts: string[]): string {
    const known = this.#prompts
    const earlier = prompts.slice(0, -1)
    const isOfUser = Boolean(prompts.at(-1))
    this.#prompts = new Set(isOfUser ? prompts : earlier)
    this.#latest = prompts.at(-1) ?? ''
    if (!isOfUser) return digest // with a plan, which is to be carried out
    if (!known.isSubsetOf(new Set(earlier))) return [WENT_BACK, digest || NOTHING_LEFT].join('\n\n')
    const turns = digest.split(/\n\n(?=User: )/)
    const first = earlier.length - turns.length // the digest holds only so many messages
    return turns.filter((_, at) => !known.has(earlier[first + at]!)).join('\n\n')
  }

  /** The latest prompt came to nothing, and another model may answer it instead. */
  forgetLatest(): void {
    this.#prompts.delete(this.#latest)
  }
}
