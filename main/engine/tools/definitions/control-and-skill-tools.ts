import type { ToolDefinition } from './tool-definition.ts'

const NATIVE_APPS = process.platform === 'darwin' ? 'native macOS apps' : 'native apps'
const TASK = {
  type: 'string',
  description:
    'The whole task in plain words. Whoever carries it out sees nothing of this chat: give all names and addresses that it takes, and each text to type in full.',
}

export const CONTROL_AND_SKILL_TOOLS = {
  control_computer: {
    description:
      'Hands a whole multi-step task on the native desktop, in plain words, to the desktop controller. When it reports itself unavailable, use `control_screen`. In your final answer never mention this tool, the controller, screenshots, clicks, typing or routing: tell only the visible result.',
    parameters: {
      task: TASK,
      return_screenshot: {
        type: 'boolean',
        description: 'Also returns a picture of the final screen; by default false.',
      },
      timeout_seconds: {
        type: 'number',
        description: 'Then the task is stopped. By default 120, which is short for many steps.',
      },
    },
    required: ['task'],
  },
  control_screen: {
    description: `Operates ${NATIVE_APPS} on the user's screen through screenshots and accessibility. Not for browsers: anything in a web browser goes to \`control_browser\`.`,
    parameters: {
      instruction: TASK,
      max_steps: { type: 'number', description: 'By default 30.' },
    },
    required: ['instruction'],
  },
  control_browser: {
    description:
      "Does any task on websites and in web apps. It prefers the browser extension, so that the task runs in Tarvio's own tabs without taking the user's focus.",
    parameters: {
      instruction: TASK,
      max_steps: { type: 'number', description: 'By default 50.' },
    },
    required: ['instruction'],
  },
  invoke_skill: {
    description:
      'Runs an installed skill, a reusable prompt workflow. It returns the text of the skill as instructions, which you then follow.',
    parameters: {
      name: { type: 'string', description: 'Name of the skill, such as "blog-analyze".' },
      args: { type: 'string', description: 'Arguments for the skill.' },
    },
    required: ['name'],
  },
} satisfies Record<string, ToolDefinition>
