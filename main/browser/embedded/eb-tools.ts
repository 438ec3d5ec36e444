/** What a coding CLI is told of the browser inside the app, and which action carries each tool out. */
import type { ToolDefinition } from '../../engine/tools/definitions/tool-definition.ts'

/**
 * The key in the table is the name the CLI calls, and action is the name under which the browser
 * carries it out. They are separate, so one can be renamed without the other.
 */
export type BrowserTool = ToolDefinition & { action: string }

/**
 * These three build the schema of a single parameter from its description, so that the table below
 * reads as a list of names and explanations. Parameters that need more, such as an enum or an
 * array, are written out there.
 */
const text = (description: string) => ({ type: 'string', description })
const number = (description: string) => ({ type: 'number', description })
const flag = (description: string) => ({ type: 'boolean', description })

/** One of the two is needed. */
const target = {
  interactive_index: number('Number of the element in the last page state.'),
  id: text('Its id from there, such as "ax_42", in place of the number.'),
}
/**
 * Spread into both log tools, so a change here reaches the network log and the console log
 * together. The numbers in the descriptions are only words for the model: changing them changes no
 * behaviour, and they have to agree with what the actions do.
 */
const logFilter = {
  since_ms: number('Only what came in the last so many milliseconds.'),
  limit: number('How many of the latest entries; by default 50, at most 200.'),
  tab_id: text('Only those of this tab.'),
  clear: flag('Empties the log after it is read.'),
}

/**
 * Everything here is told to the model and carries nothing out. Defaults and limits stand in the
 * descriptions as plain words, so they must be kept in step with the code behind them: clear is
 * true by default in type, and scroll takes 500 pixels. A tool without required can be called with
 * no parameters as far as the schema goes. For eb_click and eb_type the schema can't say that one
 * of two is needed, so neither is listed as required. eb_wait exists only as a step of eb_batch
 * and has no entry of its own.
 */
export const BROWSER_TOOLS: Record<string, BrowserTool> = {
  eb_navigate: {
    action: 'navigate',
    description: 'Goes to an address in your browser inside Tarvio and answers the state of the page.',
    parameters: { url: text('The address, with https://.') },
    required: ['url'],
  },
  eb_get_state: {
    action: 'get_state',
    description: 'Answers where the page is and which elements can be used, each with its number, id, role and name.',
    parameters: { include_screenshot: flag('Also answers a picture of the page.') },
  },
  eb_click: { action: 'click', description: 'Clicks an element.', parameters: target },
  eb_type: {
    action: 'type',
    description: 'Types text into a field.',
    parameters: {
      ...target,
      text: text('The text.'),
      clear: flag('False to keep what the field holds and type behind it; by default true.'),
      submit: flag('Presses Enter afterwards.'),
    },
    required: ['text'],
  },
  eb_press: {
    action: 'press',
    description: 'Presses a key in the focused element.',
    parameters: { key: text('Such as "Enter", "Escape", "Tab" or "ArrowDown".') },
    required: ['key'],
  },
  eb_scroll: {
    action: 'scroll',
    description: 'Scrolls the page.',
    parameters: {
      direction: { type: 'string', enum: ['up', 'down'], description: 'By default down.' },
      amount: number('Pixels; by default 500.'),
    },
  },
  eb_screenshot: { action: 'screenshot', description: 'Takes a picture of the page.' },
  eb_screenshot_and_ground: {
    action: 'screenshot_and_ground',
    description: 'Takes a picture on which the elements that fit a description best are numbered.',
    parameters: {
      description: text('What you look for.'),
      max_candidates: number('How many elements at most; by default 10.'),
    },
    required: ['description'],
  },
  eb_extract: {
    action: 'extract',
    description: 'Answers a question about the text of the page.',
    parameters: {
      question: text('The question.'),
      skip: number('Where you are shown the text itself, how many characters of it to leave out.'),
    },
    required: ['question'],
  },
  eb_back: { action: 'back', description: 'Goes back to the page before.' },
  eb_forward: { action: 'forward', description: 'Goes forward again.' },
  eb_list_tabs: { action: 'list_tabs', description: 'Lists the open tabs.' },
  eb_new_tab: {
    action: 'new_tab',
    description: 'Opens a tab. What you do next happens there.',
    parameters: { url: text('Its address; by default the start page.') },
  },
  eb_focus_tab: {
    action: 'focus_tab',
    description: 'Goes to another tab.',
    parameters: { tabIndex: number('Its number in the list of tabs, from 1.') },
    required: ['tabIndex'],
  },
  eb_close_tab: {
    action: 'close_tab',
    description: 'Closes a tab.',
    parameters: { tabIndex: number('Its number in the list of tabs; by default the active one.') },
  },
  eb_batch: {
    action: 'batch',
    description: 'Carries out two to five steps in one call and stops when the page changes on the way.',
    parameters: {
      actions: {
        type: 'array',
        description: 'The steps, in order.',
        items: {
          type: 'object',
          properties: {
            tool: { type: 'string', enum: ['eb_click', 'eb_type', 'eb_press', 'eb_scroll', 'eb_wait'] },
            params: { type: 'object', description: 'As for the tool alone; eb_wait takes "ms".' },
          },
          required: ['tool'],
        },
      },
    },
    required: ['actions'],
  },
  eb_eval: {
    action: 'eval',
    description:
      'Evaluates a short script in the page and answers its value. It can read everything there, and change nothing.',
    parameters: {
      code: text('The script.'),
      await_promise: flag('Waits for the promise that it returns.'),
      tab_id: text('Another tab than the active one.'),
    },
    required: ['code'],
  },
  eb_network_log: {
    action: 'network_log',
    description: 'Lists the requests that the pages have sent, and how they ended.',
    parameters: {
      url_pattern: text('Only addresses that contain this.'),
      only_failed: flag('Only those that failed or are still open.'),
      ...logFilter,
    },
  },
  eb_console_log: {
    action: 'console_log',
    description: 'Lists what the pages have written to their consoles.',
    parameters: {
      pattern: text('Only messages that this regular expression matches.'),
      only_errors: flag('Only errors.'),
      ...logFilter,
    },
  },
}
