import { createContext, useContext } from 'react'
import type { Inbox } from './inbox.ts'

type InboxStore = ReturnType<Inbox['getState']>

export const InboxContext = createContext<Inbox | null>(null)

/** The store of this visit to the page. */
export function useInboxStore(): Inbox {
  return useContext(InboxContext)!
}

export function useInbox<Selected>(selector: (state: InboxStore) => Selected): Selected {
  return useInboxStore()(selector)
}
