import type { AgentToolDefinitions } from '../tool-definitions.ts'

export const skip = { type: 'number', description: 'How many characters to skip, to read on after a truncated answer' }

export const FILE_TOOL_DEFINITIONS = {
  network_fetch: {
    description:
      'Make an HTTP GET or POST request to a URL. Responses are truncated at 5KB. Of a web page you get the text alone.',
    parameters: {
      url: { type: 'string', description: 'The URL to fetch' },
      method: { type: 'string', enum: ['GET', 'POST'], description: 'HTTP method, defaults to GET' },
      body: { type: 'string', description: 'Request body for POST requests' },
      skip,
    },
    required: ['url'],
  },
  file_read: {
    description:
      'Read a file from the agent workspace directory, or one that the user has sent you: a text, the text of a PDF or Word file, or a picture.',
    parameters: {
      path: { type: 'string', description: 'Relative path within workspace; of a file that was sent, its full path' },
      skip,
    },
    required: ['path'],
  },
  file_write: {
    description: 'Write a file to the agent workspace directory.',
    parameters: {
      path: { type: 'string', description: 'Relative path within workspace' },
      content: { type: 'string', description: 'File content to write' },
    },
    required: ['path', 'content'],
  },
  execute_command: {
    description: 'Execute a shell command in the agent workspace directory.',
    parameters: {
      command: { type: 'string', description: 'Shell command to execute' },
      timeout: { type: 'number', description: 'Timeout in seconds (default 30, max 120)' },
    },
    required: ['command'],
  },
} satisfies AgentToolDefinitions
