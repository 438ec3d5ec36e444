import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { CliDaemon } from './cli-dispatcher.ts'
import { CliDispatcher } from './cli-dispatcher.ts'

const daemonThatSays = (...texts: string[]): CliDaemon => ({
  async *send() {
    yield { type: 'tool_call', text: 'not for the user' }
    for (const text of texts) yield { type: 'text_chunk', text }
  },
  stop() {},
})
const failing: CliDaemon = {
  // biome-ignore lint/correctness/useYield: it fails before its first event
  async *send() {
    throw new Error('not signed in')
  },
  stop() {},
}

const answers = [
  { model: 'claude-code', answer: { text: ' Hello there ' } },
  { model: 'codex', answer: null },
  { model: 'gemini', answer: null },
  { model: 'gpt-5', answer: null },
]

for (const { model, answer } of answers) {
  test(`${model} answers a message from outside with ${JSON.stringify(answer)}`, async () => {
    const lines: string[] = []
    const dispatcher = new CliDispatcher({
      claudeDaemon: daemonThatSays(' Hello', ' there '),
      codexDaemon: daemonThatSays(' ', '\n'),
      geminiDaemon: failing,
      log: (line) => lines.push(line),
    })
    assert.equal(dispatcher.isCliModel(model), model !== 'gpt-5')
    assert.deepEqual(await dispatcher.send(model, 'Hi', 'thread', null), answer)
    assert.deepEqual(lines, model === 'gemini' ? ['[external-bridge] CLI dispatch (gemini) failed: not signed in'] : [])
  })
}
