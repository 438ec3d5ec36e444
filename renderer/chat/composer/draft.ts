/** What the user is writing, and the files for it. The window's session storage keeps both while the page is loaded anew. */
import type { TabAttachment } from '../../../window-bridge/prompt-context.ts'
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
const FILES_KEY = 'tarvio:draft-files'
/** Opened at each use, because a page may be refused its storage. */
export type OpenStorage = () => Pick<Storage, 'getItem' | 'setItem'>

export function loadDraft(storage: OpenStorage): Draft {
  return { ...EMPTY_DRAFT, ...load<Partial<Draft>>(storage, DRAFT_KEY, {}) }
}

export function saveDraft(storage: OpenStorage, { text, mentions }: Draft): void {
  save(storage, DRAFT_KEY, { text, mentions })
}

export function loadDraftFiles(storage: OpenStorage): TabAttachment[] {
  return load(storage, FILES_KEY, [])
}

/** Pictures that lie on the disk are left out of them: the storage has room for few. */
export function saveDraftFiles(storage: OpenStorage, files: readonly TabAttachment[]): void {
  const withoutPictures = files.map((file) => (file.path === file.name ? file : { ...file, dataUrl: undefined }))
  save(storage, FILES_KEY, withoutPictures)
}

function load<Value>(storage: OpenStorage, key: string, otherwise: Value): Value {
  try {
    return (JSON.parse(storage().getItem(key) ?? 'null') as Value | null) ?? otherwise
  } catch (error) {
    console.warn('[composer] the draft could not be read', error)
    return otherwise
  }
}

function save(storage: OpenStorage, key: string, value: unknown): void {
  try {
    storage().setItem(key, JSON.stringify(value))
  } catch (error) {
    console.warn('[composer] the draft could not be kept', error)
  }
}
