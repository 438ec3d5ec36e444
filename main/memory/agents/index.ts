/**
 * What an agent's runtime uses of the memories, before a run and after it. The texts hold what agents have read in web pages and
 * mails: in a prompt they stand between tags that they cannot close.
 */
export { LEDGER_KEYS } from '../memory-tags.ts'
export { type AgentDescription, accessibleScopes } from './agent-description.ts'
export { ContextFlush } from './context-flush.ts'
export { buildContinuityMemorySection, type ContinuityEntry, writeContinuityLedger } from './continuity-ledger.ts'
export { deliveryMemoryKey, rememberDeliveryMessage } from './delivery-memory.ts'
export { buildImplementationPlanPrompt, extractPlanSection } from './implementation-plan.ts'
export { dropRunAt, type LedgerRun, NOTES_OF_RUNS } from './ledger-file.ts'
export { type PlanDraft, type PlanRecord, PlanStore } from './plan-store.ts'
export { type ConsolidationOutcome, writeRecentRunsMemory } from './recent-runs.ts'
export {
  buildResearchMemorySection,
  isResearchLikeAgent,
  type ResearchEntry,
  writeResearchLedger,
} from './research-ledger.ts'
export { type RetrievalResult, retrieveUserMemory } from './user-memory-retriever.ts'
export { buildMemoryRules, searchWikiMemory, VAULT_MEMORY_RULES } from './wiki-memory.ts'
