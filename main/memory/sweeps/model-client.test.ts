/*
 * Runs the client against a stub transport that records each request, and checks both the request
 * sent and the text handed back.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createDistillModelClient } from './model-client.ts'

test('a model that thinks has room for it, and only what it answers then counts', async () => {
  for (const [model, room] of [
    ['claude-sonnet-4-6', { max_completion_tokens: 800, temperature: 0.3 }],
    ['gpt-5.4', { max_completion_tokens: 4_000 }],
  ] as const) {
    const asked: object[] = []
    const services = {
      providerManager: { getDefaultModel: () => model },
      completionTransport: {
        async resilientCompletion(request: object) {
          asked.push(request)
          // The thinking part holds JSON of its own, so a caller that parses the answer would
          // stumble if it were passed on.
          return { response: { choices: [{ message: { content: '<think>{"title":1}</think>\n{}' } }] } } as never
        },
      },
    }
    const { signal } = new AbortController()
    const client = createDistillModelClient(services, { answerTokens: 800, feature: 'agent' })
    assert.equal(await client.complete('What?', signal), '{}')
    // The comparison is strict: for the second model even a `temperature` of undefined would fail.
    assert.deepEqual(asked, [
      { feature: 'agent', model, messages: [{ role: 'user', content: 'What?' }], ...room, signal },
    ])
  }
})
