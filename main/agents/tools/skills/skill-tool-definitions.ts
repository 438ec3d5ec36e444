/*
 * Declares as data the tools through which an agent reads skills and procedures, changes its own
 * skills and lists the installed ones. An agent finds the names in the manifests of its prompt and
 * passes one of them to get the whole text. The descriptions only tell the model of the rules; it
 * is the executors and what they call that apply them.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * For skill_manage only action, name and rationale are required, since the rest depends on the
 * action: create and edit need content, patch needs old_string and new_string. Its "2 calls per
 * run" repeats MAX_CHANGES_PER_RUN of the executors, so the two have to change together. Despite
 * its name install_skill installs nothing, and its query matters only for a search.
 */
export const SKILL_TOOL_DEFINITIONS = {
  read_skill: {
    description:
      'Load the full body of a skill — either one of your Primary Skills (per-agent SOPs) or any skill from your Available Skills library. Use this when something in the current task makes one of the listed skills relevant — first decide which skill applies based on its description in the manifest, then call this with its name to fetch the procedure.',
    parameters: {
      name: {
        type: 'string',
        description: 'The skill name (as shown in the Primary Skills or Available Skills manifest).',
      },
    },
    required: ['name'],
  },
  read_sop: {
    description:
      'Load the full body of one of your installed SOPs (Standard Operating Procedures). Use this when the current task matches one of the SOPs listed in the "Available SOPs" manifest block. SOPs are procedural — follow the steps they describe exactly.',
    parameters: { name: { type: 'string', description: 'The SOP name (as shown in the Available SOPs manifest).' } },
    required: ['name'],
  },
  skill_manage: {
    description:
      'Edit your own skills. ONLY with direct evidence from the current run that a skill was wrong. Actions: create (a new skill), edit (replace the whole text), patch (surgical find and replace) and delete. Changes are permanent; read the Skill Maintenance guidance of your system prompt first. At most 2 calls per run.',
    parameters: {
      action: { type: 'string', enum: ['create', 'edit', 'patch', 'delete'], description: 'What to do' },
      name: { type: 'string', description: 'Skill name, safe as a file name, without slashes' },
      content: { type: 'string', description: 'The full new file content. Required for create and edit.' },
      old_string: {
        type: 'string',
        description: 'Text to replace: at least 20 characters that match exactly once. Required for patch.',
      },
      new_string: { type: 'string', description: 'The replacement. Required for patch.' },
      rationale: {
        type: 'string',
        description: 'Why, in at least 10 characters. Written to the audit log.',
      },
    },
    required: ['action', 'name', 'rationale'],
  },
  install_skill: {
    description: 'Lists the installed skills, and tells how the user gets another.',
    parameters: {
      action: { type: 'string', enum: ['search', 'list_installed'], description: 'What to do' },
      query: { type: 'string', description: 'What to search for' },
    },
    required: ['action'],
  },
} satisfies AgentToolDefinitions
