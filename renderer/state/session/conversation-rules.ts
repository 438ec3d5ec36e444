/*
 * Finds the text rules for a tab's answers from what its user has written so far. The result is
 * kept under the latest user message, so asking again before the next prompt is a mere lookup. A
 * new prompt adds its subjects to those stored at the nearest earlier message that is known.
 */
import {
  type PublicTextRules,
  projectTextRules,
  publicTextRules,
  subjectsOf,
  type UserSubjects,
} from '../../../window-bridge/public-text.ts'
import type { SessionTab, TabMessage } from '../session-tab.ts'
import { isInProject, type SessionAccess } from './changes.ts'

/** Which words of an answer are public depends on all that the user wrote before it. Each message is read once. */
export class ConversationRules {
  readonly #access: SessionAccess
  /**
   * Keyed by the message object itself, so a message that is replaced by a copy is read anew.
   */
  readonly #known = new WeakMap<TabMessage, { subjects: UserSubjects; rules: PublicTextRules }>()

  constructor(access: SessionAccess) {
    this.#access = access
  }

  of(tab: SessionTab): PublicTextRules {
    const { messages } = tab
    const latestAt = messages.findLastIndex(isFromUser)
    const latest = messages[latestAt]
    if (!latest) return publicTextRules('')
    const known = this.#known.get(latest)
    if (known) return known.rules

    const earlierAt = messages.findLastIndex((message, at) => at < latestAt && this.#known.has(message))
    const earlier = messages[earlierAt] && this.#known.get(messages[earlierAt])
    // If the first of three prompts is known, only the second and third are read; if none is,
    // earlierAt is -1 and reading starts at the first message.
    const texts = messages.slice(earlierAt + 1, latestAt + 1).filter(isFromUser)
    const subjects = new Set([...(earlier?.subjects ?? []), ...subjectsOf(texts.map(({ content }) => content))])
    const isOnProject = isInProject(this.#access.getState(), tab)
    const rules = isOnProject ? projectTextRules(latest.content) : publicTextRules(latest.content, subjects)
    this.#known.set(latest, { subjects, rules })
    return rules
  }
}

const isFromUser = ({ role }: TabMessage) => role === 'user'
