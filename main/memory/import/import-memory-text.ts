/**
 * Takes a pasted memory document over, first as notes of the main chat and then as memories that are linked. A long one takes
 * seconds, so the rest of the app gets its turn after each topic.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MemoryScope } from '../../../window-bridge/memory.ts'
import type { MemoryService } from '../memory-service.ts'
import { withTag } from '../memory-tags.ts'
import type { FileMemory } from '../notes/file-memory.ts'
import { type MemoryImportTopic, parseMemoryImportText } from './memory-topics.ts'

const INFERRED_WEIGHT = 0.6

export type MemoryRelation = { from: string; to: string }

/** `onTopics` is called when there is anything to import. Fails when `signal` stops it, for what is left. */
export async function importMemoryTextToNotes(
  notes: FileMemory,
  text: string,
  onTopics: (topics: MemoryImportTopic[]) => void,
  signal?: AbortSignal,
): Promise<{ success: true; sectionsImported: number }> {
  const { topics, entries } = parseMemoryImportText(text)
  for (const { title, body } of topics) {
    notes.appendNamedNote(title, body, { description: 'Imported memory', type: 'reference' })
    await nextTurn()
    signal?.throwIfAborted()
  }
  if (topics.length > 0) onTopics(topics)
  return { success: true, sectionsImported: entries }
}

type TopicsImport = {
  memoryService: MemoryService
  topics: MemoryImportTopic[]
  scope: MemoryScope
  scopeId: string
  /** Asks a model which topics belong together. When it fails, the topic stays without such links. */
  runRelationLLM: (topic: MemoryImportTopic) => Promise<MemoryRelation[]>
  onComplete: () => void
}

export async function importTopicsToMemoryService(options: TopicsImport): Promise<void> {
  const { memoryService, topics, scope, scopeId, runRelationLLM, onComplete } = options
  const before = new Map<string, string>()
  for (const { title, body } of topics) {
    const known = memoryService.get(scope, scopeId, title)
    if (!body && known) continue // a heading alone must not empty a memory
    if (!before.has(title)) before.set(title, known?.value ?? '')
    const value = withNewLines(before.get(title)!, body)
    const tags = withTag(known?.tags ?? [], 'imported')
    memoryService.set(scope, scopeId, title, value, { createdBy: 'memory-import', tags, keepLearnedLinks: true })
    await nextTurn()
    if (memoryService.closed) return // another account is in use by now
  }
  for (const topic of topics) {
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

/** Several assistants have a topic of the same name. What one of them knew stays when the next is imported. */
function withNewLines(known: string, imported: string): string {
  if (!known) return imported
  const lines = new Set(known.split('\n').map((line) => line.trim()))
  const added = imported.split('\n').filter((line) => !lines.has(line.trim()))
  return [known.trimEnd(), ...added].join('\n')
}
