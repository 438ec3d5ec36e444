/*
 * Describes update_playbook, which appends to an agent's playbook or replaces one section of it.
 * The title is not among the required parameters because append does without it; the executor
 * refuses a replace_section that lacks one.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

export const PLAYBOOK_TOOL_DEFINITIONS = {
  update_playbook: {
    description:
      'Update your standard operating procedure. Record what you learned, what works, or what to avoid in future runs.',
    parameters: {
      action: { type: 'string', enum: ['append', 'replace_section'] },
      content: { type: 'string', description: 'The content to add or replace' },
      section_title: { type: 'string', description: 'For replace_section: which section heading to replace' },
    },
    required: ['action', 'content'],
  },
} satisfies AgentToolDefinitions
