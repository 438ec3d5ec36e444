import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { ClaudeTranslator } from './claude-translator.ts'
import { inParagraphs } from './in-paragraphs.ts'

const RECORDINGS = join(import.meta.dirname, '../../../test/fakes/cli-recordings/claude')

function inWords(event: NormalizedEvent): string {
  if (event.type === 'text_chunk') return event.text
  if (event.type === 'tool_call') return `${event.toolName} ${event.index}`
  if (event.type === 'tool_call_complete') return `${event.index}${event.hasFailed ? ' failed' : ''}: ${event.result}`
  if (event.type === 'task_update') return event.message.content.map((block) => JSON.stringify(block)).join()
  if (event.type === 'permission_request') return `may ${event.toolName} ${event.toolInput.command}?`
  if (event.type === 'plan_proposed') return `plan ${event.plan.planMarkdown}`
  if (event.type === 'error') return event.message
  return event.type
}

function showInTab(lines: string[]): string[] {
  const translator = inParagraphs(new ClaudeTranslator({ forTab: true }))
  const events = [...lines.flatMap((line) => translator.translate(line)), ...translator.end()]
  return events.filter(({ type }) => !['session_init', 'tool_call_update'].includes(type)).map(inWords)
}

const readLines = (recording: string) => readFileSync(join(RECORDINGS, recording), 'utf8').split('\n')

test('text is typed, and the results of parallel commands stand under their own', () => {
  const shown = showInTab(readLines('parallel-commands.jsonl'))
  const input = (id: string, command: string, description: string) =>
    JSON.stringify({ type: 'tool_use', id, name: 'Bash', input: { command, description } })
  const [first, second] = shown.filter((text) => text.startsWith('{')).map((text) => JSON.parse(text).id)
  assert.deepEqual(shown.slice(0, 9), [
    ...['Two ', 'at ', 'once.'],
    ...['Bash 1', input(first, 'sleep 0.5; echo first', 'a'), 'Bash 2', input(second, 'echo second', 'b')],
    ...['2: second', '1: first'],
  ])
  assert.equal(shown.at(-1), 'task_complete')
})

test('a command waits for the user', () => {
  const shown = showInTab(readLines('permission-asked.jsonl'))
  assert.ok(shown.indexOf('may Bash touch made-by-tool?') < shown.indexOf('1: (Bash completed with no output)'))
})

test('a plan is proposed once, and the turn that ends with it has not failed', () => {
  const shown = showInTab(readLines('plan.jsonl'))
  assert.deepEqual(shown.slice(-4), ['plan.', '\n\nReady.', 'plan # Plan\n1. touch a file', 'task_complete'])
  assert.equal(shown.filter((text) => text.startsWith('plan ')).length, 1)
})

const oddLines = [
  { rule: 'what is no JSON is skipped', lines: ['{"type":', '[1]', 'null', '{}'], shown: [] },
  {
    rule: 'a plan that nobody is asked about is proposed when the turn ends',
    lines: [
      '{"type":"assistant","message":{"content":[{"type":"tool_use","id":"p","name":"ExitPlanMode","input":{"plan":"Go"}}]}}',
      '{"type":"result"}',
    ],
    shown: ['plan Go', 'task_complete'],
  },
  {
    rule: 'a plan that Claude Code refuses is not proposed',
    lines: [
      '{"type":"assistant","message":{"content":[{"type":"tool_use","id":"p","name":"ExitPlanMode","input":{"plan":"Go"}}]}}',
      '{"type":"user","message":{"content":[{"type":"tool_result","tool_use_id":"p","is_error":true}]}}',
      '{"type":"result"}',
    ],
    shown: ['task_complete'],
  },
  {
    rule: 'an edit that was refused has failed',
    lines: [
      '{"type":"assistant","message":{"content":[{"type":"tool_use","id":"e","name":"Edit"}]}}',
      '{"type":"user","message":{"content":[{"type":"tool_result","tool_use_id":"e","content":"<tool_use_error>No</tool_use_error>","is_error":true}]}}',
    ],
    shown: ['Edit 0', '{"type":"tool_use","id":"e","name":"Edit","input":{}}', '0 failed: No'],
  },
  {
    rule: 'who is signed out reads where to sign in',
    lines: ['{"type":"result","is_error":true,"result":"Not logged in · Please run /login"}'],
    shown: ['Not logged in · Sign in to Claude in Settings > Connections'],
  },
  {
    rule: "what Claude's helpers say is left out",
    lines: ['{"type":"assistant","parent_tool_use_id":"t","message":{"content":[{"type":"text","text":"Aside"}]}}'],
    shown: [],
  },
  {
    rule: 'text that was cut off does not swallow the next',
    lines: [
      '{"type":"stream_event","event":{"type":"content_block_delta","delta":{"type":"text_delta","text":"Hal"}}}',
      '{"type":"stream_event","event":{"type":"message_start"}}',
      '{"type":"assistant","message":{"id":"2","content":[{"type":"text","text":"Whole"}]}}',
    ],
    shown: ['Hal', '\n\nWhole'],
  },
]
for (const { rule, lines, shown } of oddLines) test(rule, () => assert.deepEqual(showInTab(lines), shown))
