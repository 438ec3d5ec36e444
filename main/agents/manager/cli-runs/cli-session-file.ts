/** The conversation of an agent with its coding CLI, which the next run goes on with. A file in the agent's folder. */
import { join, resolve } from 'node:path'
import { isNumber, isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'

/** With each turn, the user's plan pays for all that was said. What matters of earlier runs stands in the prompt of the next. */
const MAX_RUNS = 10

export type CliSession = {
  sessionId: string
  cwd: string
  /** So many runs were part of it. */
  runs: number
}

/** null when there is none. The CLIs only know a conversation in the folder in which it began. */
export function loadPersistedCliSession(
  agentDir: string,
  fileName: string,
  { cwd, isUserChat, log }: { cwd: string; isUserChat: boolean; log: (message: string) => void },
): CliSession | null {
  const file = readJsonFile(join(agentDir, fileName))
  const { sessionId, cwd: savedCwd, runs } = file.ok && isRecord(file.value) ? file.value : {}
  const id = isText(sessionId) ? sessionId.trim() : ''
  if (!id) return null
  const session = { sessionId: id, cwd, runs: isNumber(runs) ? runs : 1 }
  if (session.runs >= MAX_RUNS && !isUserChat) return null
  if (!isText(savedCwd) || !savedCwd || resolve(savedCwd) === resolve(cwd)) return session
  log(`[agent-cli] Skipping saved session ${id} for ${fileName} because cwd changed from ${savedCwd} to ${cwd}`)
  return null
}

export function saveCliSession(agentDir: string, fileName: string, session: CliSession): void {
  writeFileAtomically(join(agentDir, fileName), JSON.stringify(session))
}
