/*
 * Stores an agent's configuration as indented JSON, but only while the agent's folder still
 * exists.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { keepDamagedCopy } from '../files/damaged-copy.ts'
import { readJsonFile } from '../files/read-json-file.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'
import type { AgentConfig } from './agent-config.ts'

/** Does not bring back the folder of an agent that was deleted. */
export function writeAgentConfig(agentDir: string, config: AgentConfig): void {
  if (!existsSync(agentDir)) return
  const path = join(agentDir, 'config.json')
  const stored = readJsonFile(path)
  // A missing file has nothing to keep; after any other failed read, the write below would replace
  // what lies there.
  if (!stored.ok && stored.reason !== 'missing') keepDamagedCopy(path)
  writeFileAtomically(path, JSON.stringify(config, null, 2))
}
