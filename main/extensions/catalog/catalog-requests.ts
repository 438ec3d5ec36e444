/*
 * Answers the page's request for the listed agents; the imported module is cached, so later
 * requests reuse the built catalogue.
 */
import type { AnswerRequest } from '../../app/page-calls.ts'

export function answerCatalogRequests(answer: AnswerRequest, logMain: (message: string) => void): void {
  answer('tarvio:agent-marketplace-list', async () => {
    logMain('IPC AGENT_MARKETPLACE_LIST')
    const { listAgentMarketplace } = await import('./agent-catalog.ts')
    return { entries: listAgentMarketplace(), error: null }
  })
}
