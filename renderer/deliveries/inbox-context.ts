/*
 * Hands the inbox and writing stores of one visit to the components below the page, and gives them
 * hooks to reach these stores.
 */
import { createContext, useContext } from 'react'
import type { openInbox } from '../stores.ts'
import type { Inbox } from './inbox.ts'

type InboxPage = ReturnType<typeof openInbox>

/** The stores of this visit to the page. */
export const InboxContext = createContext<InboxPage | null>(null)

/**
 * Works only below a provider of `InboxContext`; elsewhere the context is null and the access
 * throws.
 */
export const useInboxStore = () => useContext(InboxContext)!.inbox
export const useWritingStore = () => useContext(InboxContext)!.writing

/**
 * Redraws the component when the selected value is no longer identical, so a selector should not
 * build a new object on each call.
 */
export function useInbox<Selected>(selector: (state: ReturnType<Inbox['getState']>) => Selected): Selected {
  return useInboxStore()(selector)
}
