/** The lesson of one run: what was asked, with which tools it was tried, and how it ended. */
import { randomInt } from 'node:crypto'
import type { PlaybookEntry } from '../../../../window-bridge/agent-learning.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { clip } from '../clip.ts'

const MAX_SUMMARY_LENGTH = 200
const MAX_OUTCOME_LENGTH = 120
const MAX_PATTERN_LENGTH = 400

/** Where the blocks of the agent loop and of the models' services name the tool that is called. */
const NAME_FIELDS = new Map<unknown, string>([
  ['toolCall', 'name'],
  ['tool_use', 'name'],
  ['tool-call', 'toolName'],
])

export type EndedRun = {
  task: string
  success: boolean
  output?: string
  errorMessage?: string
  /** Of this run alone. */
  messages: readonly unknown[]
  tokensUsed: number
}

export function buildPlaybookEntry(run: EndedRun, now: number): PlaybookEntry {
  const toolsUsed = collectToolNames(run.messages)
  const tools = toolsUsed.join(', ') || 'no tools'
  const taskSummary = clip(run.task.trim(), MAX_SUMMARY_LENGTH)
  const said = (run.success ? run.output : run.errorMessage)?.trim()
  const end = clip(said || (run.success ? 'completed' : 'failed'), MAX_OUTCOME_LENGTH)
  const told = run.success ? `used [${tools}] → ${end}` : `attempted [${tools}] → failed: ${end}`
  return {
    id: `learn_${now.toString(36)}_${randomInt(36 ** 6).toString(36)}`,
    timestamp: now,
    taskSummary,
    toolsUsed,
    success: run.success,
    pattern: clip(`When asked to "${taskSummary}", ${told}`, MAX_PATTERN_LENGTH),
    tokenCost: Math.max(0, Math.trunc(run.tokensUsed) || 0),
  }
}

/** Each tool once, in the order in which they were first called. */
export function collectToolNames(messages: readonly unknown[]): string[] {
  const names = new Set<string>()
  for (const message of messages) {
    if (!isRecord(message) || message.role !== 'assistant' || !Array.isArray(message.content)) continue
    for (const block of message.content) {
      const name = isRecord(block) && block[NAME_FIELDS.get(block.type) ?? '']
      if (typeof name === 'string' && name) names.add(name)
    }
  }
  return [...names]
}
