/** What has changed an agent's skills, or was kept from it: a line for each change. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { SkillChangelogEntry } from '../../../../window-bridge/agent-skills.ts'
import { isNumber, isText, oneOf, orNull, recordOf } from '../../../../window-bridge/shapes.ts'
import { appendLine } from '../../../files/append-line.ts'
import { readLinesFromEnd } from '../../../files/read-lines-from-end.ts'

/**
 * Lines come from disk, so their shape is checked before they count as entries. A missing field or
 * an unknown action makes parseEntry drop the line.
 */
const isEntry = recordOf<SkillChangelogEntry>({
  id: isText,
  timestamp: isNumber,
  agentId: isText,
  runId: orNull(isText),
  skill: isText,
  action: oneOf('create', 'edit', 'patch', 'delete', 'rollback', 'blocked-by-scan'),
  rationale: isText,
  oldSha256: orNull(isText),
  newSha256: orNull(isText),
  historyVersion: orNull(isNumber),
  scanRule: orNull(isText),
})

export function appendChangelog(skillsFolder: string, entry: SkillChangelogEntry): void {
  mkdirSync(skillsFolder, { recursive: true })
  appendLine(locateChangelog(skillsFolder), JSON.stringify(entry))
}

/** The newest change first. */
export function listRecentChanges(skillsFolder: string, limit: number): SkillChangelogEntry[] {
  // Declared outside the try, so entries gathered before a read error are still returned.
  const changes: SkillChangelogEntry[] = []
  try {
    for (const line of readLinesFromEnd(locateChangelog(skillsFolder))) {
      // Checked before the line is parsed, so a limit of 0 gives an empty list. Unreadable lines
      // do not count towards the limit, and reading goes on to older ones until enough are found.
      if (changes.length >= limit) break
      const entry = parseEntry(line)
      if (entry) changes.push(entry)
    }
  } catch {
    // Nothing has changed yet.
  }
  return changes
}

function locateChangelog(skillsFolder: string) {
  return join(skillsFolder, '.changelog.jsonl')
}

function parseEntry(line: string): SkillChangelogEntry | null {
  try {
    const entry: unknown = JSON.parse(line)
    return isEntry(entry) ? entry : null
  } catch {
    // A broken line costs just itself. Without this catch its error would end the loop in
    // listRecentChanges and hide the older changes.
    return null
  }
}
