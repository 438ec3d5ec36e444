import { createContext, useContext } from 'react'
import type { AgentsPage } from './agents-page.ts'

export const AgentsPageContext = createContext<AgentsPage | null>(null)

/** The stores of this visit to the page. */
export function useAgentsPage(): AgentsPage {
  return useContext(AgentsPageContext)!
}
