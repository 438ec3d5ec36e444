/*
 * Runs the verification code against scripted judges, with no model or CLI behind them. The table
 * cases feed a queue of verdicts through a stub transport and count the requests sent to a stub
 * runtime, so the number of a version follows from how often the agent was asked again. Another
 * test holds one correction open under mocked timers, and the last drives the choice of a CLI with
 * a clock that it sets by hand. Collaborators that must not be called are set to assert.fail.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createTestConfig } from '../../runtime/run/runtime-fixture.ts'
import { NOOP_SPAN } from '../../runtime/tracing/trace-span.ts'
import type { LoadedAgent } from '../loaded-agents.ts'
import { OutputVerification } from './output-verification.ts'
import { VerifierCli } from './verifier-cli.ts'

const pass = '{"status":"pass"}'
const fail = '{"status":"fail","reason":"too short","suggestions":["more","better"]}'

/** What the judge says of each version, and what is left in the end. The agent improves "v1" to "v2" and so on. */
const runs: { rule: string; verdicts: string[]; kept: string; failsAt?: number }[] = [
  { rule: 'a good output stays', verdicts: [pass], kept: 'v1' },
  { rule: 'a verdict may stand in a code block', verdicts: [`Here:\n\`\`\`json\n${fail}\n\`\`\``, pass], kept: 'v2' },
  { rule: 'the third version stays in any case', verdicts: [fail, fail, fail], kept: 'v3' },
  { rule: 'what is not clearly a failure is accepted', verdicts: ['{"status":"bad"}'], kept: 'v1' },
  { rule: 'so is what nobody can judge', verdicts: [''], kept: 'v1' },
  { rule: 'a failure takes no place of an output', verdicts: [fail, fail], kept: 'v2', failsAt: 3 },
]
// For two failures and failsAt 3, the first failure leads to request 1 and "v2", the second to
// request 2, which returns an error. That error's text never becomes the output, so "v2" is kept.
for (const { rule, verdicts, kept, failsAt } of runs) {
  test(rule, async () => {
    const requests: string[] = []
    // A copy, because the stub takes verdicts off the front while the table stays as it is.
    const left = [...verdicts]
    const verification = new OutputVerification({
      providerManager: { getClient: (model) => (model ? null : ({ model: 'served' } as never)) },
      completionTransport: {
        // A verdict is taken only when the request names the model "served", so a case also fails
        // if another model is asked.
        resilientCompletion: async ({ model }) =>
          ({ response: { choices: [{ message: { content: model === 'served' && left.shift() } }] } }) as never,
      },
      verifierCli: { ask: assert.fail },
      log() {},
    })
    const runtime = {
      sendMessage: async (text: string) => {
        requests.push(text)
        // "v1" is handed in by the test itself, so the first request yields version 2.
        const version = requests.length + 1
        return version === failsAt ? { output: 'Error: 503', error: '503' } : { output: `v${version}` }
      },
    }
    const config = createTestConfig({ verificationPrompt: 'Long' })
    assert.equal(
      await verification.verifyRunOutput({ config, runtime } as unknown as LoadedAgent, 'v1', NOOP_SPAN),
      kept,
    )
    // Nothing may be left over: a loop that stopped too early would still hold verdicts here. With
    // three failures, all three are used but only two requests go out.
    assert.equal(left.length, 0)
    for (const request of requests) assert.match(request, /Feedback: too short\. Suggestions: more, better\./)
  })
}

test('a correction that finds no end is ended, and what there was stays', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const verdicts = [fail, pass]
  const verification = new OutputVerification({
    providerManager: { getClient: () => null },
    verifierCli: { ask: assert.fail },
    completionTransport: {
      resilientCompletion: async () =>
        ({ response: { choices: [{ message: { content: verdicts.shift() } }] } }) as never,
    },
    log() {},
  })
  // The correction hangs on this promise, which only endRun settles, so the test can finish only
  // if the run is ended from outside.
  const correction = Promise.withResolvers<{ output: string }>()
  const asked = Promise.withResolvers<void>()
  const runtime = {
    sendMessage() {
      asked.resolve()
      return correction.promise
    },
    endRun: () => correction.resolve({ output: 'v1' }),
  }
  const agent = { config: createTestConfig({ verificationPrompt: 'Long' }), runtime } as unknown as LoadedAgent
  const verified = verification.verifyRunOutput(agent, 'v1', NOOP_SPAN)
  // The clock may move only once the agent has been asked; before that the first verdict is still
  // on its way.
  await asked.promise
  // 30 steps of 10 seconds make five minutes of mocked time, which pass at once.
  for (let step = 0; step < 30; step++) t.mock.timers.tick(10_000)
  assert.equal(await verified, 'v1')
})

test('the first CLI that the user has signed in to judges, and is looked for again after half a minute', async (t) => {
  const homeFolder = mkdtempSync(join(tmpdir(), 'verifier-'))
  t.after(() => rmSync(homeFolder, { recursive: true }))
  const asked: string[] = []
  const answerAs = (cli: string) => async (_prompt: string, options: object) => {
    asked.push(cli)
    assert.partialDeepStrictEqual(options, { verifyOnly: true, timeoutSec: 60 })
    return { success: true, finalAnswer: pass } as never
  }
  let now = 0
  const verifier = new VerifierCli({
    localExecutors: {
      executeClaudeLocal: answerAs('claude'),
      executeCodexLocal: answerAs('codex'),
      executeGeminiLocal: answerAs('gemini'),
    },
    programs: { findWithLoginShell: async (name) => (name === 'codex' ? null : `/bin/${name}`) },
    signIns: {
      // Codex is signed in, but its program is not found below, so it is passed over. Both
      // conditions have to hold.
      codex: () => ({ authenticated: true, source: '' }),
      gemini: () => ({ authenticated: true, source: '' }),
    },
    homeFolder,
    now: () => now,
    log: assert.fail,
  })
  await verifier.ask('?')
  mkdirSync(join(homeFolder, '.claude'))
  writeFileSync(join(homeFolder, '.claude', '.credentials.json'), '{}')
  // 10 seconds after the first choice it still counts, so gemini answers although claude is now
  // signed in. At 30,000 ms the limit is reached exactly and the search runs again, which finds
  // claude first.
  now = 10_000
  await verifier.ask('?')
  now = 30_000
  await verifier.ask('?')
  assert.deepEqual(asked, ['gemini', 'gemini', 'claude'])
})
