/*
 * Feeds printed lines to CliActivity and compares the items that come out, each as a pair of label
 * and content. The label is the tool's name for a tool call, else the kind of the item. Whole
 * recordings of several CLIs come first, then single lines for the edge cases.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { CliActivity } from './cli-activity.ts'

const RECORDINGS = join(import.meta.dirname, '../../../../test/fakes/cli-recordings')

/**
 * The order matters: texts that arrive in pieces are held back until another line or end()
 * releases them. Without end(), a recording whose last line is such a piece would lose its final
 * thought.
 */
function readActivity(lines: string[]) {
  const activity = new CliActivity()
  const items = [...lines.flatMap((line) => activity.translate(line)), ...activity.end()]
  return items.map((item) => [item.kind === 'tool_call' ? item.toolName : item.kind, item.content])
}

const said = ['thought', 'The tool said hello.']
const recordings = [
  {
    recording: 'claude/chat-two-turns',
    items: [
      ['thought', 'I will run it.'],
      ['Bash', '{"command":"echo hello-from-tool","description":"Say hello"}'],
      said,
      ['thought', 'Hello from the fake model.'],
    ],
  },
  { recording: 'codex/command', items: [['shell', "/bin/bash -lc 'echo hello-from-tool'"], said] },
  { recording: 'codex/mcp-tool', items: [['echo', '{"message":"hi"}'], said] },
  { recording: 'codex/file-change', items: [['file_write', '[{"path":"<cwd>/note.txt","kind":"add"}]'], said] },
  {
    recording: 'gemini/command',
    items: [['run_shell_command', '{"command":"echo hello-from-tool","description":"Say hello"}'], said],
  },
]
for (const { recording, items } of recordings) {
  test(`the recording ${recording} shows what the agent thinks and does`, () => {
    const lines = readFileSync(join(RECORDINGS, `${recording}.jsonl`), 'utf8').split('\n')
    assert.deepEqual(readActivity(lines), items)
  })
}

/**
 * Blank content yields no item, so a tool_use without input disappears. An error text is trimmed,
 * and a text of 400 letters is cut to 300.
 */
const lines = [
  { line: '{"type":"turn.failed","error":{"message":" No key "}}', items: [['error', 'No key']] },
  { line: '{"type":"result","is_error":true}', items: [['error', 'Task failed']] },
  { line: '{"type":"function_call","toolName":"read","args":{"path":"a"}}', items: [['read', '{"path":"a"}']] },
  { line: `{"type":"text","text":"${'x'.repeat(400)}"}`, items: [['thought', 'x'.repeat(300)]] },
  { line: '{"type":"tool_use"}', items: [] },
  { line: '[{"type":"text","text":"a list"}]', items: [] },
  { line: 'Loaded cached credentials.', items: [] },
]
for (const { line, items } of lines)
  test(`${line.slice(0, 70)} is read`, () => assert.deepEqual(readActivity([line]), items))
