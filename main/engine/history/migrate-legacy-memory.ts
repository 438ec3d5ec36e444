import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ChatMemory } from '../chat-memory.ts'
import type { LegacyMemoryFile } from './legacy-memory-file.ts'

/** Turns what the main chat once remembered into notes. Entries that an interrupted run has taken over are not doubled. */
export async function migrateLegacyMainChatMemory(
  file: LegacyMemoryFile,
  chatMemory: Pick<ChatMemory, 'mainChatMemory'>,
): Promise<void> {
  const entries = file.listLegacyMemoryEntries()
  if (entries.length === 0) return
  const notes = chatMemory.mainChatMemory
  const migrated = notes.list().map(({ description }) => description)
  for (const { key, content, createdAt } of entries) {
    const description = `Migrated from legacy main chat memory (${new Date(createdAt).toISOString()})`
    const known = migrated.indexOf(description)
    if (known >= 0) {
      migrated.splice(known, 1)
      continue
    }
    notes.saveNamedNote(key, content, { description, type: 'reference' })
    await nextTurn()
    if (chatMemory.mainChatMemory !== notes) return // another account is mounted
  }
  file.archiveLegacyMemoryEntries()
}
