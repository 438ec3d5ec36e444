/*
 * Streams made-up answers through a `ModelRound` and checks what reaches the user. `show` turns
 * each piece into a chunk and reads the emitted text both before and after `finish`, which tells
 * text that is held back from text that is lost. The table pairs raw answers with the text
 * expected of them; the later tests look at the holding back, the speed and the limits.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ChatCompletionChunk } from 'openai/resources/chat/completions'
import { ModelRound } from './model-round.ts'

/** What the user reads of an answer that streams in the given pieces, each of which is shown by the time it is there. */
function show(pieces: string[]) {
  const shown: string[] = []
  const round = new ModelRound({
    emit: (event) => event.type === 'text_chunk' && shown.push(event.text),
    log: () => {},
    // Of two fenced examples in the table, the call of "search" is cut out, while that of "fly",
    // which is not offered, stays as text.
    isOffered: (name) => name === 'search',
    isQuoted: (text) => text.includes('quoted'),
  })
  for (const content of pieces) round.take({ choices: [{ delta: { content } }] } as ChatCompletionChunk)
  // Joined before `finish`, which lets go of text still held: "if (a < b) <tool_" must be whole in
  // the end.
  const beforeTheEnd = shown.join('')
  round.finish()
  return { shown: shown.join(''), beforeTheEnd }
}

const call = '{"name":"search"}'
const answers: { text: string; shown: string }[] = [
  { text: 'Hello <think>plan</think>World', shown: 'Hello <thinking>plan</thinking>\n\nWorld' },
  { text: 'Hi </think>there', shown: 'Hi there' },
  { text: 'Hi <THINKING> on and on', shown: 'Hi <thinking>on and on</thinking>\n\n' },
  { text: 'The `<think>` tag, `</think>` and `<thinking>', shown: 'The `<think>` tag, `</think>` and `<thinking>' },
  { text: 'A<think>`b` `</think>` c</think>`d`', shown: 'A<thinking>`b` `</think>` c</thinking>\n\n`d`' },
  {
    text: 'So:\n```py\na.split("</think>")\n"<think>"\n```\nor `b("</think>")`<think>c</think>',
    shown: 'So:\n```py\na.split("</think>")\n"<think>"\n```\nor `b("</think>")`<thinking>c</thinking>\n\n',
  },
  { text: `A<tool_call>${call}</tool_call>B<Tool_Use a="1">x</tool_use>C`, shown: 'ABC' },
  { text: `A<|tool|>search({})<|>B<|start|>assistant<|channel|>commentary to=x{}<|call|>C`, shown: 'ABC' },
  { text: `A<tool_call>${call}`, shown: 'A' },
  {
    text: 'Use `<tool_call>` tags or `<|tool|>`, not <tool_call>',
    shown: 'Use `<tool_call>` tags or `<|tool|>`, not ',
  },
  { text: 'In `<control_screen>`', shown: 'In `<control_screen>`' },
  { text: 'A<tool_call>```json\n{}\n```</tool_call>B', shown: 'AB' },
  {
    text: 'A\n```xml\n<tool_call>{"name":"fly"}</tool_call>\n```',
    shown: 'A\n```xml\n<tool_call>{"name":"fly"}</tool_call>\n```',
  },
  { text: `A\n\`\`\`xml\n<tool_call>${call}</tool_call>\n\`\`\`B`, shown: 'A\n```xml\n\n```B' },
  { text: 'It begins so:\n```\n<tool_call>\n```\nThen', shown: 'It begins so:\n```\n<tool_call>\n```\nThen' },
  { text: 'A<tool_call>quoted</tool_call>B', shown: 'A<tool_call>quoted</tool_call>B' },
  { text: 'if (a < b) <tool_', shown: 'if (a < b) <tool_' },
  { text: 'a <tool_calls> b, <tool_call\nc, <tool_call <b>', shown: 'a <tool_calls> b, <tool_call\nc, <tool_call <b>' },
]

test('thoughts are set apart and calls are hidden, wherever the stream cuts the text', () => {
  for (const { text, shown } of answers) {
    // Size 3 cuts "Hi </think>there" into "Hi ", "</t", "hin", "k>t", "her" and "e"; the last size
    // sends it whole.
    for (const size of [1, 2, 3, 7, text.length]) {
      // A dot would skip line breaks, and the pieces would no longer add up to the answer.
      const pieces = text.match(new RegExp(`[\\s\\S]{1,${size}}`, 'g'))!
      assert.equal(show(pieces).shown, shown, `${text} in pieces of ${size}`)
    }
  }
})

test('text is held back only while it may be the beginning of markup', () => {
  assert.equal(show(['Hi <thi']).beforeTheEnd, 'Hi ')
  assert.equal(show(['a < b']).beforeTheEnd, 'a < b')
})

test('a megabyte of text or of an unfinished call streams in no time, and a model without end is stopped', () => {
  const atStart = process.cpuUsage() // other programs may keep the processor from us for as long as they like
  for (const piece of ['word ', '<tool_call> ', '<tool_call']) show(Array(70_000).fill(piece))
  // A call that opens and never closes, with 700,000 characters after it.
  show(['<tool_call>', ...Array(70_000).fill('word word ')])
  // Counted in microseconds, so the limit is 15 seconds of processor time.
  assert.ok(process.cpuUsage(atStart).user < 15_000_000) // reading it anew with each piece takes minutes
  // Empty pieces add no text, so a limit on length alone would never stop them.
  for (const endless of ['again ', '']) {
    assert.throws(() => show(Array(1_000_001).fill(endless)), /did not come to an end/)
  }
  // These are 410,000 characters in 10,000 pieces, less than the repeated "<tool_call> " above was
  // allowed: the number of calls has a limit of its own.
  assert.throws(() => show(Array(10_000).fill(`<tool_call>${call}</tool_call>\n`)), /did not come to an end/)
})
