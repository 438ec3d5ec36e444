/** The conversation of an agent with its coding CLI, which the next run goes on with. A file in the agent's folder. */
import { join, resolve } from 'node:path'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'

/** null when there is none. The CLIs only know a conversation in the folder in which it began. */
export function loadPersistedCliSession(
  agentDir: string,
  fileName: string,
  cwd: string,
  log: (message: string) => void,
): string | null {
  const file = readJsonFile(join(agentDir, fileName))
  const { sessionId, cwd: savedCwd } = file.ok && isRecord(file.value) ? file.value : {}
  const id = isText(sessionId) ? sessionId.trim() : ''
  if (!id) return null
  if (!isText(savedCwd) || !savedCwd || resolve(savedCwd) === resolve(cwd)) return id
  log(`[agent-cli] Skipping saved session ${id} for ${fileName} because cwd changed from ${savedCwd} to ${cwd}`)
  return null
}

export function saveCliSession(agentDir: string, fileName: string, session: { sessionId: string; cwd: string }): void {
  writeFileAtomically(join(agentDir, fileName), JSON.stringify(session))
}
