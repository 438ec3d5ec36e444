/** The folders that an agent shares with those who have given it a task, or were given one by it. */
import { resolve } from 'node:path'
import { contentOf, textOf } from '../../../engine/tools/argument-values.ts'
import { requireReplaceable } from '../../../files/regular-file.ts'
import { writeLargeFileAtomically } from '../../../files/write-file-atomically.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import { restoreScratchpad } from '../../runtime/tasks/scratchpad.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { readFilePart } from '../files/file-tools.ts'
import { isPathInside } from '../files/path-inside.ts'
import { tellingFailures } from '../telling-failures.ts'

/**
 * The most that one read returns; the agent passes skip to get at what follows.
 */
const MAX_READ_LENGTH = 12_000

export function createScratchpadTools() {
  return {
    scratchpad_list(_params, { parts }) {
      const lines = parts.tasks.getAccessibleScratchpads().map(({ taskId, path }) => `- ${taskId}: ${path}`)
      return lines.join('\n') || 'No active scratchpads available.'
    },

    scratchpad_read: tellingFailures(async (params, setting) => {
      const { path } = resolveInScratchpad(params, setting)
      // The path has been checked by now, so the reader gets an absolute one inside the
      // scratchpad.
      return readFilePart(path, params['skip'], MAX_READ_LENGTH, setting)
    }),

    scratchpad_write: tellingFailures(async (params, setting) => {
      const { path, scratchpad } = resolveInScratchpad(params, setting)
      const content = contentOf(params['content'])
      // Comes after the checks, which throw: a write for an unknown task or to a path outside ends
      // above and leaves the disk alone.
      restoreScratchpad(scratchpad)
      // Awaited before the write, so that a rejection stops it and reaches the agent as an error.
      await requireReplaceable(path)
      await writeLargeFileAtomically(path, content)
      return `Written ${Buffer.byteLength(content)} bytes to scratchpad ${textOf(params['path'])}.`
    }),
  } satisfies AgentToolExecutors
}

/** Throws what to tell the agent. */
function resolveInScratchpad(params: Record<string, unknown>, { parts }: ToolSetting) {
  const taskId = textOf(params['taskId'])
  const scratchpads = parts.tasks.getAccessibleScratchpads()
  // An id that matches nothing does not fall back to the first scratchpad, or the agent would read
  // or write in the folder of another task unawares.
  const scratchpad = taskId ? scratchpads.find((one) => one.taskId === taskId) : scratchpads[0]
  if (!scratchpad) throw new Error('No matching scratchpad available.')
  // Resolving comes before the check because it works out "..": from /pads/t1, "../other/a"
  // becomes /pads/other/a, which lies outside. An absolute path replaces the base altogether, and
  // an empty one gives the scratchpad itself.
  const path = resolve(scratchpad.path, textOf(params['path']))
  if (!isPathInside(scratchpad.path, path)) throw new Error('Path traversal denied')
  return { path, scratchpad: scratchpad.path }
}
