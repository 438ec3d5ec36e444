/** What a model can do in the tabs of its task. */
import type { ChatCompletionFunctionTool } from 'openai/resources'
import type { TraceAction } from '../../../window-bridge/automation-traces.ts'
import { isNumber, isText } from '../../../window-bridge/shapes.ts'
import type { ChromeExtensionBridge } from './chrome-extension-bridge.ts'
import type { WorkspaceOwner } from './workspaces.ts'

/**
 * Written by the model, so each value may have any type until one of the readers below has checked
 * it.
 */
type Arguments = Record<string, unknown>
/**
 * A tool without `run` does nothing in the browser: `done` and `fail` are such tools, and the loop
 * ends the task on them before it would execute anything.
 */
type BrowserTool = {
  description: string
  parameters?: Record<string, object>
  required?: string[]
  run?: (bridge: ChromeExtensionBridge, owner: WorkspaceOwner, args: Arguments) => Promise<unknown>
  /** How the step stands in the trace, where that differs from the tool's own name. */
  action?: (args: Arguments) => TraceAction
}

const text = (description: string) => ({ type: 'string', description })
const number = (description: string) => ({ type: 'number', description })
const flag = (description: string) => ({ type: 'boolean', description })
const tabId = number('Optional tab id.')

/**
 * A value of the wrong type counts as left out, so the defaults of the bridge apply instead of a
 * failure.
 */
const textOf = (value: unknown) => (isText(value) ? value : undefined)
const numberOf = (value: unknown) => (isNumber(value) ? value : undefined)
/**
 * The bridge turns what is undefined here into null before it sends the command.
 */
const targetOf = (args: Arguments) => ({
  selector: textOf(args.selector),
  text: textOf(args.text),
  tabId: numberOf(args.tabId),
})

/** In the order in which the model sees them. */
const TOOLS: Record<string, BrowserTool> = {
  tabs_context: {
    description: 'List the tabs in the current Tarvio browser workspace and return the active tab.',
    // Without an `action`, the step stands in the trace under the name of the tool, here as {
    // type: 'tabs_context' }.
    run: (bridge, owner) => bridge.getTabsContext(owner),
  },
  open_tab: {
    description: 'Open a new tab in the Tarvio browser workspace. Tabs are background-safe by default.',
    parameters: { url: text('URL to open.'), active: flag('Whether to focus the new tab.') },
    required: ['url'],
    // A new tab stays in the background unless the model asks for `active`.
    run: (bridge, owner, args) => bridge.openTab(owner, textOf(args.url) ?? '', Boolean(args.active)),
    action: ({ url }) => ({ type: 'browser_open', url }),
  },
  navigate_tab: {
    description: 'Navigate the current or specified tab to a URL.',
    parameters: { url: text('URL to navigate to.'), tabId },
    required: ['url'],
    // Without a usable tab id the bridge sends null, which leaves the choice of the tab to the
    // extension.
    run: (bridge, owner, args) => bridge.navigate(owner, textOf(args.url) ?? '', numberOf(args.tabId)),
    action: ({ url }) => ({ type: 'browser_navigate', url }),
  },
  focus_tab: {
    description: 'Focus a tab in the current workspace.',
    parameters: { tabId: number('Tab id from tabs_context.') },
    required: ['tabId'],
    // focusTab has no default tab, so the id is required and converted, not dropped when it is
    // text: "7" becomes 7.
    run: (bridge, owner, args) => bridge.focusTab(owner, Number(args.tabId)),
    // Focusing a tab is recorded with the action type for windows, for example with the title "Tab
    // 7".
    action: (args) => ({ type: 'focus_window', windowTitle: `Tab ${args.tabId}` }),
  },
  close_tab: {
    description: 'Close a tab in the current workspace.',
    parameters: { tabId: number('Optional tab id. Defaults to the active workspace tab.') },
    run: (bridge, owner, args) => bridge.closeTab(owner, numberOf(args.tabId)),
    // Recorded as a key action that bears the tool's name, without the id of the closed tab.
    action: () => ({ type: 'key', key: 'close_tab' }),
  },
  browser_read: {
    description: 'Read the current or specified tab and return URL, title, and visible text.',
    parameters: {
      tabId,
      skip: number('To read on where the text was truncated: how many of its characters to leave out, such as 20000.'),
    },
    // A missing `skip` falls back on the 0 that readPage sets, so reading starts at the beginning.
    run: (bridge, owner, args) => bridge.readPage(owner, numberOf(args.tabId), numberOf(args.skip)),
  },
  browser_elements: {
    description: 'List likely actionable elements in the current or specified tab.',
    parameters: { tabId },
    run: (bridge, owner, args) => bridge.listElements(owner, numberOf(args.tabId)),
  },
  browser_click: {
    description: 'Click a page element by selector or text.',
    parameters: { selector: text('CSS selector to click.'), text: text('Visible text to click.'), tabId },
    // Neither selector nor text is required by the schema, because one of them is enough to name
    // the element. The bridge passes on both, with null for the one left out.
    run: (bridge, owner, args) => bridge.click(owner, targetOf(args)),
    action: (args) => ({ type: 'browser_click', selector: args.selector, text: args.text }),
  },
  browser_type: {
    description: 'Type into a page field by selector or text label.',
    parameters: {
      selector: text('CSS selector to target.'),
      text: text('Text to type.'),
      clear: flag('Clear the field before typing.'),
      submit: flag('Press Enter / submit form after typing.'),
      tabId,
    },
    required: ['text'],
    // Here `text` is what gets typed, not a label to search for: bridge.type takes it out of the
    // target and describes the field by selector and tab.
    run: (bridge, owner, args) =>
      bridge.type(owner, { ...targetOf(args), clear: Boolean(args.clear), submit: Boolean(args.submit) }),
    // The typed text stands here in full. The loop masks it before it records the step, unless the
    // page has reported that the field is not secret.
    action: (args) => ({
      type: 'browser_type',
      selector: args.selector,
      text: args.text,
      clear: Boolean(args.clear),
    }),
  },
  browser_select: {
    description: 'Select an option from a <select> dropdown.',
    parameters: {
      selector: text('CSS selector of the <select> element.'),
      text: text('Visible text to find the <select>.'),
      value: text('Option value to select.'),
      optionText: text('Visible text of the option to select.'),
      tabId,
    },
    // `text` looks for the dropdown and `optionText` for the entry in it, so the two must not be
    // swapped.
    run: (bridge, owner, args) =>
      bridge.select(owner, { ...targetOf(args), value: textOf(args.value), optionText: textOf(args.optionText) }),
    action: (args) => ({
      type: 'browser_select',
      selector: args.selector,
      text: args.text,
      value: args.value,
      optionText: args.optionText,
    }),
  },
  browser_scroll: {
    description: 'Scroll the current or specified tab. Can scroll to a specific element by text.',
    parameters: {
      direction: { type: 'string', enum: ['up', 'down'] },
      amount: number('Pixels to scroll.'),
      selector: text('CSS selector of container to scroll.'),
      text: text('Scroll to element with this text.'),
      tabId,
    },
    required: ['direction'],
    // Whatever is not "up" scrolls down, so the bridge gets a valid direction in every case. A
    // missing amount becomes 500 pixels there.
    run: (bridge, owner, args) =>
      bridge.scroll(owner, {
        ...targetOf(args),
        direction: args.direction === 'up' ? 'up' : 'down',
        amount: numberOf(args.amount),
      }),
    action: (args) => ({
      type: 'browser_scroll',
      direction: args.direction,
      amount: args.amount,
      selector: args.selector,
      text: args.text,
    }),
  },
  browser_wait: {
    description: 'Wait for an element to appear on the page. Useful after navigation or SPA transitions.',
    parameters: {
      selector: text('CSS selector to wait for.'),
      text: text('Text of element to wait for.'),
      timeout: number('Max wait time in ms (default 3000, max 8000).'),
      tabId,
    },
    // Without a timeout the bridge waits 3000 ms, which is the default that the model is told.
    run: (bridge, owner, args) => bridge.waitFor(owner, { ...targetOf(args), timeout: numberOf(args.timeout) }),
    action: (args) => ({ type: 'browser_wait', selector: args.selector, text: args.text, timeout: args.timeout }),
  },
  done: {
    description: 'Mark the browser task as complete.',
    parameters: { summary: text('What was completed, and all that the task asks to know.') },
    required: ['summary'],
    // The summary becomes the reason in the trace; the loop also takes it as the summary of the
    // whole run.
    action: ({ summary }) => ({ type: 'done', reason: summary }),
  },
  fail: {
    description: 'Mark the browser task as blocked or failed.',
    parameters: { reason: text('Why you cannot continue.') },
    required: ['reason'],
    action: ({ reason }) => ({ type: 'fail', reason }),
  },
}

/**
 * Built once when the module loads. A tool without parameters gets an empty object schema, and
 * `additionalProperties: false` tells the model to invent no others.
 */
export const BROWSER_EXTENSION_TOOLS: ChatCompletionFunctionTool[] = Object.entries(TOOLS).map(
  ([name, { description, parameters: properties = {}, required = [] }]) => ({
    type: 'function',
    function: {
      name,
      description,
      parameters: { type: 'object', properties, required, additionalProperties: false },
    },
  }),
)

/** The schema of its arguments. */
export function parametersOf(name: string): object {
  // For an unknown name the properties are undefined, so callers can ask before they know whether
  // the tool exists.
  return { properties: findTool(name)?.parameters }
}

/**
 * The name comes from the model. Without the check for an own property, "constructor" would find
 * what every object inherits and pass for a tool.
 */
const findTool = (name: string) => (Object.hasOwn(TOOLS, name) ? TOOLS[name] : undefined)

/** `snapshot` is what the page looks like afterwards. */
export async function executeBrowserTool(
  bridge: ChromeExtensionBridge,
  owner: WorkspaceOwner,
  name: string,
  args: Arguments,
): Promise<{ message: string; snapshot: unknown }> {
  const run = findTool(name)?.run
  // An unknown name is answered with a message instead of an exception, so the model reads it and
  // can choose another tool.
  if (!run) return { message: 'Unsupported tool.', snapshot: null }
  // Failures of the bridge pass through to the caller, which reports them to the model as the
  // answer to the call.
  const snapshot = await run(bridge, owner, args)
  // JSON.stringify(undefined) gives undefined and no string, so a missing reply is turned into
  // null first and the message reads "null".
  return { message: JSON.stringify(snapshot ?? null), snapshot: snapshot ?? null }
}

export function browserToolToTraceAction(name: string, args: Arguments): TraceAction {
  // Covers both an unknown name and a tool without its own `action`: browser_read becomes { type:
  // 'browser_read' }.
  return findTool(name)?.action?.(args) ?? { type: name }
}
