import type { ToolDefinition } from './tool-definition.ts'

export const CONNECTOR_TOOLS = {
  gmail_read_inbox: {
    description:
      'Reads and summarizes recent messages of the connected Gmail account. Use it to read, summarize, search, triage or inspect email.',
    parameters: {
      query: { type: 'string', description: 'Gmail search syntax, such as "label:inbox".' },
      maxResults: { type: 'integer', description: '1 to 10, by default 5.' },
      includeBody: { type: 'boolean', description: 'Also reads the text of the messages; by default true.' },
    },
  },
  classroom_list_coursework: {
    description:
      'Lists Google Classroom assignments of the connected account; by default the work that is due this week in active courses.',
    parameters: {
      startDate: { type: 'string', description: 'YYYY-MM-DD; by default the start of the current week.' },
      endDate: { type: 'string', description: 'YYYY-MM-DD; by default the end of the current week.' },
      courseName: { type: 'string', description: 'A part of the name of a course.' },
      includeWithoutDueDate: { type: 'boolean', description: 'Also lists work without a due date; by default false.' },
      maxResults: { type: 'integer', description: '1 to 100, by default 50.' },
    },
  },
} satisfies Record<string, ToolDefinition>
