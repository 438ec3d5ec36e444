import type { AgentToolDefinitions } from '../tool-definitions.ts'

const NATIVE_APPS =
  process.platform === 'darwin'
    ? 'native macOS apps on the user screen. Use this for Finder, TextEdit, Notes, Preview, Terminal, System Settings, Slack desktop,'
    : 'native apps on the user screen. Use this for the file manager, text editors, terminals, system settings, Slack desktop,'

export const DESKTOP_TOOL_DEFINITIONS = {
  control_screen: {
    description: `Control ${NATIVE_APPS} and other desktop apps. Do not use this for websites or browser tabs.`,
    parameters: {
      instruction: {
        type: 'string',
        description: 'What to do on screen. Include app names, labels, and text to type.',
      },
      max_steps: { type: 'number', description: 'Maximum actions to take (default 30).' },
    },
    required: ['instruction'],
  },
  control_computer: {
    description: `Hand a desktop control task off to Tarvio's desktop controller. Use for multi-step desktop work that requires seeing and reasoning about the screen: navigating native apps, filling forms in non-browser apps, multi-app workflows. The task runs end-to-end in a separate session — write the goal as a complete sentence, not a single click.

Use cua_* tools instead when:
  • the action is one shot (just click here, just type that)
  • the parent agent already knows the exact coordinates from a screenshot it just took

Use control_computer when:
  • the task involves multiple steps the parent agent doesn't want to plan
  • the task needs visual reasoning (find the icon, click the right tab)
  • the task crosses apps (open Maps, copy address, paste in Notes)

Do not mention control_computer, the desktop controller implementation, screenshots, click/type primitives, or routing details in the final user-facing answer. Report only the visible result.`,
    parameters: {
      task: { type: 'string', description: 'Plain-English task description.' },
      return_screenshot: { type: 'boolean', description: 'Include final screenshot in result. Default false.' },
      timeout_seconds: { type: 'number', description: 'Maximum wait in seconds. Default 300.' },
    },
    required: ['task'],
  },
} satisfies AgentToolDefinitions
