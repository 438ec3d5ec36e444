/**
 * Takes a pasted memory document over, first as notes of the main chat and then as memories that are linked. A long one takes
 * seconds, so the rest of the app gets its turn after each topic.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MemoryScope } from '../../../window-bridge/memory.ts'
import type { MemoryService } from '../memory-service.ts'
import type { FileMemory } from '../notes/file-memory.ts'
import { type MemoryImportTopic, parseMemoryImportText } from './memory-topics.ts'

const INFERRED_WEIGHT = 0.6

export type MemoryRelation = { from: string; to: string }
type ParsedText = { topics: MemoryImportTopic[] }

/** `onTopics` is called when there is anything to import. Fails when `signal` stops it, for what is left. */
export async function importMemoryTextToNotes(
  notes: FileMemory,
  text: string,
  onTopics: (parsed: ParsedText) => void,
  signal?: AbortSignal,
): Promise<{ success: true; sectionsImported: number }> {
  const parsed = parseMemoryImportText(text)
  const { topics } = parsed
  for (const { title, body } of topics) {
    notes.appendNamedNote(title, body, { description: 'Imported memory', type: 'reference' })
    await nextTurn()
    signal?.throwIfAborted()
  }
  if (topics.length > 0) onTopics(parsed)
  return { success: true, sectionsImported: topics.length }
}

type TopicsImport = {
  memoryService: MemoryService
  parsed: ParsedText
  scope: MemoryScope
  scopeId: string
  /** Asks a model which topics belong together. When it fails, the topic stays without such links. */
  runRelationLLM: (topic: MemoryImportTopic) => Promise<MemoryRelation[]>
  onComplete: () => void
}

export async function importTopicsToMemoryService(options: TopicsImport): Promise<void> {
  const { memoryService, parsed, scope, scopeId, runRelationLLM, onComplete } = options
  for (const { title, body } of parsed.topics) {
    if (!body && memoryService.get(scope, scopeId, title)) continue // a heading alone must not empty a memory
    memoryService.set(scope, scopeId, title, body, { createdBy: 'memory-import', tags: ['imported'] })
    await nextTurn()
    if (memoryService.closed) return // another account is in use by now
  }
  for (const topic of parsed.topics) {
    const title = topic.title.toLowerCase()
    const known = new Set([title, ...topic.wikilinks.map((link) => link.toLowerCase())])
    const relations = await runRelationLLM(topic).catch(() => [])
    if (memoryService.closed) return
    for (const { from, to } of relations) {
      if (!to || from.toLowerCase() !== title || known.has(to.toLowerCase())) continue
      const phase = { weight: INFERRED_WEIGHT, createdByPhase: 'import-llm' as const }
      memoryService.insertInferredEdge(scope, scopeId, topic.title, to, phase)
    }
  }
  onComplete()
}
