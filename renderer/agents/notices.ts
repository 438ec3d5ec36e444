/** What the page tells in a few words after something was done. */
import { create } from 'zustand'

/** Each kind has one notice at a time. A later one stands above those before it. */
export type NoticeKind = 'move' | 'delete' | 'export' | 'skill' | 'reimport'
type Notice = { text: string; tone: 'done' | 'error' }

type Notices = {
  notices: Partial<Record<NoticeKind, Notice>>
  tell(kind: NoticeKind, text: string, forMs: number, tone?: Notice['tone']): void
  clear(kind: NoticeKind): void
}

export function createNotices() {
  return create<Notices>((set, get) => ({
    notices: {},
    tell(kind, text, forMs, tone = 'done') {
      set({ notices: { ...get().notices, [kind]: { text, tone } } })
      setTimeout(() => get().clear(kind), forMs)
    },
    clear(kind) {
      const { [kind]: _cleared, ...notices } = get().notices
      set({ notices })
    },
  }))
}
