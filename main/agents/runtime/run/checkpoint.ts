/** What a run that is cut off by a crash or fails leaves to the next one. A run that ends in order removes it. */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isNumber, isText, isTime, recordOf } from '../../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'

export type Checkpoint = {
  timestamp: number
  messagesCount: number
  tokensUsedSession: number
  tokensUsedToday: number
  consecutiveFailures: number
  lastOutput: string
  status: string
}

const isCheckpoint = recordOf<Checkpoint>({
  timestamp: isTime,
  messagesCount: isNumber,
  tokensUsedSession: isNumber,
  tokensUsedToday: isNumber,
  consecutiveFailures: isNumber,
  lastOutput: isText,
  status: isText,
})

export function loadCheckpoint(agentDir: string): Checkpoint | null {
  const file = readJsonFile(locate(agentDir))
  return file.ok && isCheckpoint(file.value) ? file.value : null
}

/** Does not bring back the folder of an agent that was deleted. */
export function saveCheckpoint(agentDir: string, checkpoint: Checkpoint): void {
  if (existsSync(agentDir)) writeFileAtomically(locate(agentDir), JSON.stringify(checkpoint, null, 2))
}

export function removeCheckpoint(agentDir: string): void {
  rmSync(locate(agentDir), { force: true })
}

function locate(agentDir: string): string {
  return join(agentDir, 'checkpoint.json')
}
