/*
 * Checks that what each of the three coding CLIs prints becomes the right outcome of a run. Whole
 * recordings, read from disk, are compared only in the fields that a case names. Short streams
 * built in place pin down how pieces of text are joined, and how the answer is told apart from the
 * narration before it. Both tables go through the same map of parsers, so a new case is just
 * another entry.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { parseClaudeStreamJson, parseCodexJsonl, parseGeminiJsonl } from './cli-run-parser.ts'

/**
 * Found from the place of this module, so the tests do not depend on the directory they are
 * started in.
 */
const RECORDINGS = join(import.meta.dirname, '../../../test/fakes/cli-recordings')
/**
 * The keys are also the names of the directories that hold the recordings.
 */
const parsers = { claude: parseClaudeStreamJson, codex: parseCodexJsonl, gemini: parseGeminiJsonl }
type Program = keyof typeof parsers

const answered = { finalAnswer: 'The tool said hello.', errors: [], hasCalledTool: true }
/**
 * A plain value is compared in part, so `usage: { inputTokens: 200 }` says nothing of the other
 * counts. A pattern is matched against the value as text.
 */
const recordings: { program: Program; recording: string; outcome: object }[] = [
  {
    program: 'claude',
    recording: 'chat-two-turns',
    outcome: { finalAnswer: 'The tool said hello.\n\nHello from the fake model.', model: 'claude-sonnet-4-6' },
  },
  { program: 'claude', recording: 'key-refused', outcome: { finalAnswer: 'Invalid API key · Fix external API key' } },
  { program: 'codex', recording: 'command', outcome: { ...answered, usage: { inputTokens: 200 } } },
  { program: 'codex', recording: 'mcp-tool', outcome: answered },
  { program: 'codex', recording: 'resume', outcome: { ...answered, hasCalledTool: false } },
  { program: 'codex', recording: 'reconnect-then-answer', outcome: { errors: [], errorMessage: null } },
  { program: 'codex', recording: 'failed', outcome: { errorMessage: /^Reconnecting... 1\/5/, finalAnswer: '' } },
  { program: 'gemini', recording: 'command', outcome: { ...answered, narration: '', usage: { outputTokens: 12 } } },
  { program: 'gemini', recording: 'model-not-found', outcome: { errorMessage: /entity was not found/ } },
]
for (const { program, recording, outcome } of recordings) {
  test(`${program}: ${recording}`, () => {
    const run = parsers[program](readFileSync(join(RECORDINGS, program, `${recording}.jsonl`), 'utf8'))
    for (const [field, expected] of Object.entries(outcome)) {
      const value = run[field as keyof typeof run]
      // `String` lets a pattern meet a null message as a failed match on 'null'.
      if (expected instanceof RegExp) assert.match(String(value), expected)
      else assert.partialDeepStrictEqual({ value }, { value: expected })
    }
  })
}

/**
 * With the stage 'updated' an item repeats its whole text as it grows: 'Hel', 'Hello', 'Hello
 * there' must give the chunks 'Hel', 'lo' and ' there', which join to one text.
 */
const codexItem = (stage: string, item: object) => JSON.stringify({ type: `item.${stage}`, item })
/**
 * `delta` marks a piece, which is joined to the one before without a blank line.
 */
const geminiSays = (content: string) => JSON.stringify({ type: 'message', role: 'assistant', content, delta: true })
const geminiCall = '{"type":"tool_use","tool_name":"send_mail"}'
/**
 * Expected in place of an answer when Gemini only announced what it would do and called no tool.
 */
const stopped = 'Stopped after planning without taking action — try rephrasing or pick a different model.'

/**
 * `narration` may be left out, and then has to be empty. Each case gets a fresh parser, so no text
 * carries over from one to the next.
 */
const answers: { rule: string; program: Program; lines: string[]; finalAnswer: string; narration?: string }[] = [
  {
    rule: 'a message that grows is said once',
    program: 'codex',
    lines: ['Hel', 'Hello', 'Hello there'].map((text) =>
      codexItem('updated', { id: 'm', type: 'agent_message', text }),
    ),
    finalAnswer: 'Hello there',
  },
  {
    rule: 'a result that repeats it stands apart',
    program: 'codex',
    lines: [
      ...['Hel', 'Hello'].map((text) => codexItem('updated', { id: 'm', type: 'agent_message', text })),
      '{"type":"result","result":"Hello"}',
    ],
    finalAnswer: 'Hello\n\nHello',
  },
  {
    rule: 'Claude that was killed has said what it had said',
    program: 'claude',
    lines: ['{"type":"assistant","message":{"content":[{"type":"text","text":"Half"}]}}', '{"type":"assi'],
    finalAnswer: 'Half',
  },
  {
    rule: 'what comes before the answer is told apart',
    program: 'gemini',
    lines: [geminiSays('Let me look.'), geminiSays(' The meeting'), geminiSays(' is at 3 pm.')],
    finalAnswer: 'The meeting is at 3 pm.',
    narration: 'Let me look.',
  },
  {
    rule: 'so is what was said before a tool was called',
    program: 'gemini',
    lines: [geminiSays('Looking.'), geminiCall, geminiSays('Found it.')],
    finalAnswer: 'Found it.',
    narration: 'Looking.',
  },
  {
    rule: 'mere intentions are no answer',
    program: 'gemini',
    lines: [geminiSays("I'll check the calendar first.")],
    finalAnswer: stopped,
    narration: "I'll check the calendar first.",
  },
  {
    rule: 'after a tool was called they are one',
    program: 'gemini',
    lines: [geminiCall, geminiSays("I'll tell you when Bob answers.")],
    finalAnswer: "I'll tell you when Bob answers.",
  },
  ...["I've sent the mail to Bob.", 'I cannot open that file.', "I don't have access to your calendar."].map(
    (answer) => ({
      rule: `'${answer}' is an answer`,
      program: 'gemini' as const,
      lines: [geminiSays(answer)],
      finalAnswer: answer,
    }),
  ),
]
for (const { rule, program, lines, finalAnswer, narration = '' } of answers) {
  test(`${program}: ${rule}`, () => {
    // The parser splits at '\n' alone, so each line but the last keeps a '\r' here, which JSON
    // allows as white space.
    const run = parsers[program](lines.join('\r\n'))
    assert.deepEqual([run.finalAnswer, run.narration], [finalAnswer, narration])
  })
}
