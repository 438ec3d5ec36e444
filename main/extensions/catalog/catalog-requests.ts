import type { AnswerRequest } from '../../app/page-calls.ts'

export function answerCatalogRequests(answer: AnswerRequest): void {
  answer('tarvio:agent-marketplace-list', async () => {
    const { listAgentMarketplace } = await import('./agent-catalog.ts')
    return { entries: listAgentMarketplace(), error: null }
  })
}
