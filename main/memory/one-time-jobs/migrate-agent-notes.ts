/**
 * Agents used to keep their memories as markdown notes only. This takes them into the store; the notes stay. Who has memories
 * there already mirrors the notes itself.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DEFAULT_ORG_ID } from '../../../window-bridge/organisation.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { inTransaction } from '../../in-transaction.ts'
import type { MemoryService } from '../memory-service.ts'
import { splitFrontmatter } from '../notes/front-matter.ts'
import { isDone, markDone } from './marker-file.ts'

/**
 * Takes in the agent folders whose config names `orgId`. Agents are handled one by one: a failure
 * is logged and the loop goes on, while an error outside the try reaches the caller and leaves the
 * marker unset.
 */
export function migrateAgentMemoryFiles(service: MemoryService, tarvioRoot: string, orgId: string): void {
  const marker = join(tarvioRoot, 'memory', '.migrated')
  if (isDone(marker)) return
  const { log } = service
  log('[MIGRATION] Starting memory migration...')
  const agentsFolder = join(tarvioRoot, 'agents')
  if (!existsSync(agentsFolder)) {
    log('[MIGRATION] No agents directory found, skipping.')
    // No marker is written here, so a later opening looks again. By then agents may have both
    // notes and memories, which is why `isMigrated` is asked as well.
    return
  }

  let agents = 0
  let entries = 0
  for (const agent of readdirSync(agentsFolder, { withFileTypes: true })) {
    const notes = join(agentsFolder, agent.name, 'memory')
    if (!agent.isDirectory() || !existsSync(notes) || readOrgId(join(agentsFolder, agent.name)) !== orgId) continue
    try {
      // Stands inside the try because a memory file that cannot be opened throws here, and that
      // must cost this one agent and not the rest.
      if (isMigrated(service, agent.name)) {
        log(`[MIGRATION] Agent ${agent.name}: already migrated, skipping`)
        continue
      }
      const migrated = migrateAgentMemoryDir(service, agent.name, notes)
      log(`[MIGRATION] Agent ${agent.name}: ${migrated} memory (playbook + transcript imports skipped — pollution fix)`)
      agents++
      entries += migrated
    } catch (error) {
      log(`[MIGRATION] Agent ${agent.name}: failed, skipping: ${errorMessage(error)}`)
    }
  }
  // Reached even when some agents failed, since their errors were caught above.
  markDone(marker)
  log(`[MIGRATION] Complete. ${agents} agents processed, ${entries} entries migrated.`)
}

function isMigrated(service: MemoryService, agentId: string): boolean {
  return service.list('agent', agentId, { limit: 1 }).length > 0
}

/**
 * A config that is missing, unreadable or without an `orgId` puts the agent into the default
 * organisation.
 */
function readOrgId(agentDir: string): unknown {
  const file = readJsonFile(join(agentDir, 'config.json'))
  return (file.ok && isRecord(file.value) && file.value.orgId) || DEFAULT_ORG_ID
}

/** All notes or none: an agent with some of them would count as migrated. */
function migrateAgentMemoryDir(service: MemoryService, agentId: string, notes: string): number {
  const files = readdirSync(notes).filter((name) => name.endsWith('.md') && name !== 'MEMORY.md')
  return inTransaction(service.getDb('agent', agentId), () => {
    // The filter does the writing as well: a note that `readNote` turns down is logged and not
    // counted, while an error from `set` leaves the callback and so ends the transaction.
    const migrated = files.filter((file) => {
      const note = readNote(join(notes, file), (problem) =>
        service.log(`[MIGRATION] ${agentId}/memory/${file} — ${problem}`),
      )
      if (!note) return false
      const tags = ['migrated', note.type]
      // `plan.md` is stored as `memory:plan`, the form that links such as `[[memory:other]]` use.
      service.set('agent', agentId, `memory:${file.slice(0, -'.md'.length)}`, note.body, {
        createdBy: 'migration',
        tags,
      })
      return true
    })
    return migrated.length
  })
}

function readNote(path: string, warn: (problem: string) => void): { type: string; body: string } | null {
  try {
    const { frontmatter, body } = splitFrontmatter(readFileSync(path, 'utf8'))
    const { name, description, type } = frontmatter
    // Name and description have to be there but are not stored; the type lives on as the second
    // tag.
    if (name && description && type) return { type: String(type), body: body.trim() }
    warn('missing required frontmatter, skipping')
  } catch (error) {
    warn(`read error, skipping: ${errorMessage(error)}`)
  }
  return null
}
