import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { NormalizedEvent } from '../../window-bridge/chat.ts'
import { DEFAULT_EXTERNAL_CONTEXT } from '../engine/index.ts'
import { CliDispatcher } from './cli-dispatcher.ts'

const say = (text: string): NormalizedEvent => ({ type: 'text_chunk', text })
const daemonThatReports = (...events: NormalizedEvent[]) => ({
  async *send() {
    yield* events
  },
  stop() {},
})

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
      claudeDaemon: daemonThatReports(say(' Hello'), say(' there ')),
      codexDaemon: daemonThatReports(say(' '), say('\n')),
      geminiDaemon: daemonThatReports(say('Not signed in'), { type: 'error', message: 'not signed in', isError: true }),
      log: (line) => lines.push(line),
    })
    assert.equal(dispatcher.isCliModel(model), model !== 'gpt-5')
    assert.deepEqual(await dispatcher.send(model, 'Hi', 'thread', DEFAULT_EXTERNAL_CONTEXT), answer)
    assert.deepEqual(lines, model === 'gemini' ? ['[external-bridge] CLI dispatch (gemini) failed: not signed in'] : [])
  })
}
