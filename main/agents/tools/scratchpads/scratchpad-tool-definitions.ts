/*
 * Declares the tools that list, read and write the folders shared by agents who work on a task.
 * The skip parameter is that of the file tools, whose reading function the executor uses as well.
 */
import { skip } from '../files/file-tool-definitions.ts'
import type { AgentToolDefinitions } from '../tool-definitions.ts'

const path = { type: 'string', description: 'Relative path inside the scratchpad' }
/**
 * Never required: without it the executor takes the first of the scratchpads that the agent can
 * access.
 */
const taskId = { type: 'string', description: 'Task whose scratchpad is meant. Defaults to the one updated last.' }

export const SCRATCHPAD_TOOL_DEFINITIONS = {
  scratchpad_list: { description: 'List the active scratchpads available to you.' },
  scratchpad_read: {
    description: 'Read a file from one of your scratchpads.',
    parameters: { path, skip, taskId },
    required: ['path'],
  },
  scratchpad_write: {
    description: 'Write a file into one of your scratchpads, for coordination with the others who work on the task.',
    parameters: { path, content: { type: 'string', description: 'File content to write' }, taskId },
    required: ['path', 'content'],
  },
} satisfies AgentToolDefinitions
