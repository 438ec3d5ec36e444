/*
 * Passes one visit's store down through a React context. Both hooks must run below the provider,
 * since the default null is only asserted away.
 */
import { createContext, useContext } from 'react'
import type { MemoryPageStore } from './memory-page.ts'

type MemoryPageState = ReturnType<MemoryPageStore['getState']>

export const MemoryPageContext = createContext<MemoryPageStore | null>(null)

/** The store of this visit to the page. */
export function useMemoryStore(): MemoryPageStore {
  return useContext(MemoryPageContext)!
}

export function useMemoryPage<Selected>(selector: (state: MemoryPageState) => Selected): Selected {
  return useMemoryStore()(selector)
}
