/** The text that the user is writing. The window's session storage keeps it while the page is loaded anew. */
import { type MentionRange, moveMentions } from './mentions.ts'

export type Draft = { text: string; mentions: MentionRange[] }

export const EMPTY_DRAFT: Draft = { text: '', mentions: [] }

/** Both texts stay whole. */
export function joinDrafts(first: Draft, second: Draft, between = ''): Draft {
  const before = first.text + between
  return {
    text: before + second.text,
    mentions: [...first.mentions, ...moveMentions(second.mentions, 0, before.length)],
  }
}

const DRAFT_KEY = 'tarvio:draft'
/** Opened at each use, because a page may be refused its storage. */
export type OpenStorage = () => Pick<Storage, 'getItem' | 'setItem'>

export function loadDraft(storage: OpenStorage): Draft {
  try {
    return { ...EMPTY_DRAFT, ...(JSON.parse(storage().getItem(DRAFT_KEY) ?? '{}') as Partial<Draft>) }
  } catch (error) {
    console.warn('[composer] the draft could not be read', error)
    return EMPTY_DRAFT
  }
}

export function saveDraft(storage: OpenStorage, { text, mentions }: Draft): void {
  try {
    storage().setItem(DRAFT_KEY, JSON.stringify({ text, mentions }))
  } catch (error) {
    console.warn('[composer] the draft could not be kept', error)
  }
}
