import type { AgentToolDefinitions } from '../tool-definitions.ts'

export const CODE_TOOL_DEFINITIONS = {
  create_tool: {
    description:
      'Create a reusable tool from JavaScript code. It is saved and available in all your future runs. The code receives an `args` object and must return a string.',
    parameters: {
      name: { type: 'string', description: 'Tool name in kebab-case, for example "check-prices"' },
      description: { type: 'string', description: 'What the tool does' },
      params: { type: 'string', description: 'A JSON Schema text that describes the parameters' },
      code: {
        type: 'string',
        description: 'The body of an async JavaScript function. It uses `args` and must return a string.',
      },
    },
    required: ['name', 'description', 'params', 'code'],
  },
  refine_tool: {
    description: 'Fix or improve a custom tool that you have created, with new JavaScript code.',
    parameters: {
      name: { type: 'string', description: 'The tool to refine' },
      code: { type: 'string', description: 'The new function body' },
    },
    required: ['name', 'code'],
  },
  execute_code: {
    description:
      'Run JavaScript code for data processing, calculations or testing. Return the result; what `console.log` prints is shown too. Only the modules path, url, querystring, crypto, util and buffer can be loaded, with `require`.',
    parameters: {
      code: { type: 'string', description: 'The body of a function. It may return a promise.' },
      timeout: { type: 'number', description: 'Time limit in milliseconds (default 30000, max 120000)' },
    },
    required: ['code'],
  },
  db_query: {
    description: "Execute a SQL query on the agent's SQLite database.",
    parameters: { sql: { type: 'string', description: 'SQL statement to execute' } },
    required: ['sql'],
  },
} satisfies AgentToolDefinitions
