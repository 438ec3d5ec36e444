/*
 * Turns an agent's folder into the paths of its transcripts, and lists its runs from file names
 * alone: a run's id is the name of its file without the ending. A folder that can't be read gives
 * no runs.
 */
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'

const ENDING = '.jsonl'

/** Of all runs. */
export function locateTranscript(agentDir: string): string {
  return join(agentDir, 'transcript.jsonl')
}

export function locateSessions(agentDir: string): string {
  return join(agentDir, 'transcripts')
}

/** Of one run. */
export function locateSession(agentDir: string, sessionId: string): string {
  return join(locateSessions(agentDir), `${sessionId}${ENDING}`)
}

/** The run that was written to last comes first. */
export function listSessionIds(agentDir: string, limit: number): string[] {
  const folder = locateSessions(agentDir)
  // A file that is gone by the time of its stat counts as time 0 and sorts last.
  return namesIn(folder)
    .filter((name) => name.endsWith(ENDING))
    .map((name) => ({ name, time: statSync(join(folder, name), { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
    .sort((a, b) => b.time - a.time)
    .slice(0, limit)
    .map(({ name }) => name.slice(0, -ENDING.length))
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
