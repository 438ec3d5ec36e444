/*
 * Describes to the model the tools for an agent's own notes, its goal and its playbook. Topics are
 * kept by file name, and single facts enter through remember, which chooses the file name itself.
 * Both end up as topics, so recall finds either and forget takes a file name as well. The
 * executors in note-tools.ts look up the parameters by the names given here, so the two must
 * change together.
 */
import { skip } from '../files/file-tool-definitions.ts'
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * Shared by reading and deleting, where the topic already exists. save_memory has a wording of its
 * own, which asks for the ending .md, because a topic saved without it is not listed.
 */
const filename = { type: 'string', description: 'File name of the topic, such as project-state.md' }

/**
 * skip is the parameter of the file tools, so a long topic is read on in the same way as a long
 * file. satisfies checks the shape and still keeps the tool names as exact keys.
 */
export const NOTE_TOOL_DEFINITIONS = {
  list_memory: { description: 'List your structured memory topics.' },
  read_memory: {
    description: 'Read one of your structured memory topics.',
    parameters: { filename, skip },
    required: ['filename'],
  },
  save_memory: {
    description: 'Create a structured memory topic, or update it: what stood there is replaced.',
    parameters: {
      filename: { type: 'string', description: 'File name ending in .md, such as project-state.md' },
      name: { type: 'string', description: 'Human-readable topic name' },
      description: { type: 'string', description: 'What the topic covers' },
      type: { type: 'string', enum: ['user', 'feedback', 'project', 'reference'], description: 'Kind of topic' },
      content: { type: 'string', description: 'Markdown body' },
    },
    required: ['filename', 'name', 'description', 'type', 'content'],
  },
  delete_memory: {
    description: 'Delete one of your structured memory topics.',
    parameters: { filename },
    required: ['filename'],
  },
  remember: {
    description:
      'Store important information in your persistent memory. It survives runs and restarts. Use it for facts, decisions, progress, contacts and anything else worth keeping.',
    parameters: {
      content: { type: 'string', description: 'What to remember' },
      tags: { type: 'string', description: 'Comma-separated tags for categorization' },
    },
    required: ['content'],
  },
  recall: {
    description:
      'Search your persistent memory for relevant information. Returns matches from your structured memory topics.',
    parameters: { query: { type: 'string', description: 'What to search for' } },
    required: ['query'],
  },
  forget: {
    description:
      'Remove a specific memory from persistent storage. Takes the file name of a structured memory, such as project-state.md.',
    parameters: { memoryId: { type: 'string', description: 'The memory to remove' } },
    required: ['memoryId'],
  },
  set_goal: {
    description:
      'Set or update your primary goal. The dashboard shows it, and it guides your behavior in all future runs.',
    parameters: { goal: { type: 'string', description: 'Your primary long-term goal' } },
    required: ['goal'],
  },
  reflect: {
    description:
      'Reflect on your last run: what worked, what failed and what to do differently. Updates your playbook.',
    parameters: {
      what_worked: { type: 'string', description: 'What worked' },
      what_failed: { type: 'string', description: 'What failed' },
      adjustment: { type: 'string', description: 'What to do differently next time' },
    },
    required: ['what_worked', 'what_failed', 'adjustment'],
  },
} satisfies AgentToolDefinitions
