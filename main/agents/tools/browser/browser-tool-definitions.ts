/*
 * Tells the model what it may ask of browse_web, a single tool whose action picks the step while
 * the other parameters serve some actions and mean nothing to the rest. It is plain data.
 * createBrowserTool reads the arguments by these same names, and an absent one becomes a default
 * or an empty text there, so a parameter renamed on one side alone would be ignored without an
 * error.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * The key has to equal the executor's name, browse_web. The list of actions covers two browsers:
 * press, get_state and forward have no entry in ACTIONS, so an agent that works in its own Chrome
 * is told "Unknown action" for them. That answer is what the text of selector refers to, because
 * without get_state there is no interactive_index to click by. Only action is required, since the
 * schema does not tie a parameter to the action that needs it.
 */
export const BROWSER_TOOL_DEFINITIONS = {
  browse_web: {
    description:
      'Control your embedded browser. Pages render inside Tarvio visible to the user in real-time. WORKFLOW: call get_state first to see a numbered list of interactive elements + page text, then click/type/press by element index. The user can see everything you do in the browser panel.',
    parameters: {
      action: {
        type: 'string',
        enum: [
          'open',
          'navigate',
          'new_tab',
          'list_tabs',
          'focus_tab',
          'close_tab',
          'click',
          'type',
          'press',
          'screenshot',
          'get_state',
          'extract_text',
          'extract_links',
          'evaluate',
          'scroll',
          'wait',
          'back',
          'forward',
          'session_info',
          'close',
        ],
        description: 'What to do. Begin with open and a url: before that there is no page, and most others fail.',
      },
      url: { type: 'string', description: 'URL to open or navigate to' },
      interactive_index: {
        type: 'number',
        description: 'For click/type: the interactive_index of the element, as get_state shows it (0-based)',
      },
      selector: {
        type: 'string',
        description: 'CSS selector for click/type, only where get_state is an unknown action',
      },
      text: { type: 'string', description: 'Text to type' },
      key: { type: 'string', description: 'Key to press: "Enter", "Escape", "Tab", "ArrowDown", etc.' },
      clear: {
        type: 'boolean',
        description: 'Clear existing input before typing (default: true). Set false to append.',
      },
      submit: { type: 'boolean', description: 'Submit form after typing (default: false).' },
      include_screenshot: {
        type: 'boolean',
        description: 'Include screenshot in get_state response (default: false).',
      },
      skip: {
        type: 'number',
        description: 'For get_state/extract_text: characters of the text to leave out, to read on in a long page',
      },
      format: {
        type: 'string',
        enum: ['png', 'jpeg'],
        description: 'Screenshot format (default: png). Use jpeg to save tokens.',
      },
      quality: { type: 'number', description: 'JPEG quality 0-100 (default: 90).' },
      background: { type: 'boolean', description: 'Open new_tab in background without switching (default: false).' },
      script: { type: 'string', description: 'JavaScript that reads from the page, and changes nothing there' },
      direction: { type: 'string', enum: ['up', 'down'] },
      amount: { type: 'number', description: 'Scroll amount in pixels' },
      waitMs: { type: 'number', description: 'Milliseconds to wait' },
      tabIndex: { type: 'number', description: '1-based tab index for focus_tab or close_tab' },
    },
    required: ['action'],
  },
} satisfies AgentToolDefinitions
