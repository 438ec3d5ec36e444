import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import type { TestContext } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EmbedText } from './embedding/embedding-function.ts'
import { MemoryService } from './memory-service.ts'

/** Memories for one test, in a folder that goes when the test ends. The test moves the clock. */
export function createTestMemories(t: TestContext, embedFn?: EmbedText) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-memory-'))
  const clock = { now: 1_000_000_000_000 }
  const logged: string[] = []
  const service = new MemoryService({
    baseDir: join(folder, 'memory'),
    embedFn,
    now: () => clock.now,
    log: (message) => logged.push(message),
  })
  t.after(() => {
    service.closeAll()
    rmSync(folder, { recursive: true })
  })
  return { service, clock, logged, folder }
}

/** What a recall leaves behind is written on the next turn, and embeddings are stored soon after. */
export async function backgroundWork() {
  for (let turn = 0; turn < 3; turn++) await nextTurn()
}

/** Throws when the user's file or its full-text index is damaged. */
export function checkIntegrity(service: MemoryService) {
  // A connection that is open already may still see the index as it was before another process changed it.
  const db = new DatabaseSync(service.resolvePath('user', 'user'), { timeout: 5_000 })
  try {
    const verdict = db.prepare('PRAGMA integrity_check').get()!.integrity_check
    if (verdict !== 'ok') throw new Error(`the file is damaged: ${verdict}`)
    db.exec("INSERT INTO memories_fts (memories_fts, rank) VALUES ('integrity-check', 1)")
  } finally {
    db.close()
  }
}
