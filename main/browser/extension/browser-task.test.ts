/*
 * Runs the browser task loop against a scripted model and a bridge that serves one fixed page. A
 * shared helper plays the rounds, records the clicks and keeps the last conversation that the
 * model was sent. The tests then compare these with what the loop should have done: which calls it
 * carried out, how it shortened the history and how it ended. With every request the helper also
 * checks that the conversation is one that services accept.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ChatCompletionMessageParam } from 'openai/resources'
import { findHistoryFault } from '../../../test/fakes/strict-history.ts'
import { type BrowserTaskOptions, runBrowserTask } from './browser-task.ts'
import type { ChromeExtensionBridge } from './chrome-extension-bridge.ts'

type Call = [name: string, args: string]

/**
 * What is left of PAGE once the loop has dropped the elements from an older answer, so the
 * expected history can be written with it.
 */
const SEEN = { tabs: [{ id: 1, title: 'Shop', url: 'https://shop.example/', active: true }], text: 'Roses' }
const PAGE = { ...SEEN, elements: [{ tag: 'a', text: 'Roses', selector: '#roses' }] }

/** Each round of the model calls these tools; without any it only talks. */
async function runTask(
  rounds: Call[][],
  more: Partial<BrowserTaskOptions> = {},
  afterModel?: (automations: Set<AbortController>) => void,
) {
  const clicks: unknown[] = []
  const automations = new Set<AbortController>()
  // Overwritten on each request, so in the end it holds the last one, without the answer to it.
  let sent: ChatCompletionMessageParam[] = []
  const bridge = {
    ensureConnected: async () => {},
    getDomSnapshot: async () => PAGE,
    readPage: async () => PAGE,
    async click(_owner: unknown, target: { text?: string; tabId?: number }) {
      // The text "Gone" plays an element that is missing, which drives the loop into its error
      // path.
      if (target.text === 'Gone') throw new Error('Element not found: Gone')
      // The tab id goes first, so a test can see whether it arrived as a number.
      clicks.push(target.tabId ?? target.text)
      return PAGE
    },
  } as Partial<ChromeExtensionBridge> as ChromeExtensionBridge
  const completionTransport = {
    async resilientCompletion({ messages, signal }: { messages: ChatCompletionMessageParam[]; signal?: AbortSignal }) {
      assert.equal(findHistoryFault({ messages } as never), null)
      // A copy, because the loop goes on changing the same array and its messages after the
      // request.
      sent = structuredClone(messages)
      // When the rounds are used up, shift gives undefined: the reply then has neither calls nor
      // content.
      const tool_calls = rounds.shift()?.map(([name, args], at) => ({
        id: `${name}-${at}`,
        type: 'function',
        function: { name, arguments: args },
      }))
      // Stops the run after the model has chosen and before the loop gets the choice, which is the
      // moment that matters for a cancelled click.
      afterModel?.(automations)
      signal?.throwIfAborted()
      return {
        response: { choices: [{ message: { role: 'assistant', content: tool_calls ? 'Hm' : null, tool_calls } }] },
      } as never
    },
  }
  const safety = {
    registerActiveAutomation(controller: AbortController) {
      automations.add(controller)
      return () => automations.delete(controller)
    },
  }
  const result = await runBrowserTask(
    { chromeExtensionBridge: bridge, completionTransport, safety },
    {
      instruction: 'Buy roses',
      model: 'm',
      signal: new AbortController().signal,
      workspace: { ownerKind: 'tab', ownerId: '1' },
      ...more,
    },
  )
  // However the run ended, it must have signed off its automation.
  assert.equal(automations.size, 0)
  return { result, clicks, sent }
}

test('a tab is the one that the model names, also as text', async () => {
  // The schema says number, so the text "7" has to reach the bridge as 7.
  const { clicks } = await runTask([[['browser_click', '{"text":"Roses","tabId":"7"}']], [['done', '{}']]])
  assert.deepEqual(clicks, [7])
})

test('one tool runs at a time, each call is answered, and only the newest page stays whole', async () => {
  const { result, clicks, sent } = await runTask([
    [
      ['browser_click', '{"text":"Roses"}'],
      ['browser_click', '{"text":"Tulips"}'],
    ],
    [['browser_click', '{"text":"Gone"}']],
    [['browser_read', 'no json']],
    [['done', '{"summary":"Found them."}']],
  ])
  // Tulips was called in the same round as Roses, so it is answered but not clicked.
  assert.deepEqual(clicks, ['Roses'])
  // Four rounds make four steps: the click, the failed click, the read and done.
  assert.deepEqual([result.success, result.summary, result.steps.length], [true, 'Found them.', 4])
  assert.equal(result.metrics.failureKinds.tool_error, 1)
  // First lines are enough to tell the messages apart; the system prompt is skipped below.
  const texts = sent.map(({ role, content }) => `${role}: ${`${content}`.split('\n')[0]}`)
  // The numbers 1 and 5 are positions in the conversation: the first page message stands at 1, and
  // an assistant message and two tool answers put the next at 5.
  assert.deepEqual(texts.slice(1), [
    'user: [Previous observation at step 1]',
    'assistant: Hm',
    `tool: ${JSON.stringify(SEEN)}`,
    'tool: Not carried out: one tool per step.',
    'user: [Previous observation at step 5]',
    'assistant: Hm',
    'tool: ERROR: Element not found: Gone',
    'user: The last tool call failed: Element not found: Gone. Continue by choosing the next best browser action.',
    'assistant: Hm',
    `tool: ${JSON.stringify(PAGE)}`,
    'user: Task: Buy roses',
  ])
})

test('a model that says nothing uses up its steps; what is stopped is not clicked any more', async () => {
  const idle = await runTask([], { maxSteps: 3 })
  assert.deepEqual([idle.result.summary, idle.result.steps.length], ['Browser task hit the maximum step limit.', 3])
  const user = new AbortController()
  // Aborts the automation that the run has registered, as the safety part does, while the user's
  // own signal stays untouched.
  const pressEscape = ([automation]: Iterable<AbortController>) => automation!.abort('User pressed escape')
  // The order counts: both cases share one signal, and once `user` is aborted it stays so.
  const stops = { 'Cancelled. User pressed escape.': pressEscape, 'Cancelled.': () => user.abort() }
  for (const [summary, stop] of Object.entries(stops)) {
    const stopped = await runTask([[['browser_click', '{"text":"Pay"}']]], { signal: user.signal }, stop)
    assert.deepEqual([stopped.result.summary, stopped.clicks], [summary, []])
  }
})
