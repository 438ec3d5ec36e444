/** What models say that no tool and no service understands. */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Answer, chat, chatDeltas, json } from '../../../../test/fakes/outside.ts'
import type { AgentReaction } from '../../../../window-bridge/agent-activity.ts'
import { lacksService } from '../../../providers/failure-texts.ts'
import { shouldRetryRun } from '../../manager/pipeline/run-rules.ts'
import { createTestRuntime, createTestTool } from './runtime-fixture.ts'

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg=='
/**
 * With this a failure is told to the user in the output; without it, it comes back in `error`. The
 * test of the content filter shows both.
 */
const FROM_USER = { source: 'agent_message', requestedBy: 'user' } as const
const NOTHING = chat([])
/**
 * The arguments go out as the raw text given, so a case can send "[1]" where an object belongs, or
 * use one id twice. The index keeps the calls of one answer apart.
 */
const calls = (...pieces: { id?: string; name: string; text: string }[]) =>
  chatDeltas([
    {
      tool_calls: pieces.map(({ id = '', name, text }, index) => ({ index, id, function: { name, arguments: text } })),
    },
  ])

/**
 * Told when no tool was called and nothing is left for the user, be it silence or mere thinking.
 */
const MISSING_ANSWER =
  "Looks like **gpt-5.4** didn't respond. You may have hit a rate limit or run out of credits — try a different model in the picker, or check Settings → AI Providers."
/**
 * Told when the model has used a tool and then falls silent.
 */
const MISSING_REPLY =
  '**gpt-5.4** stopped without sending a reply — most likely a rate limit or quota issue. Try another model from the picker.'

/**
 * The answers are served in order, one for each call of the model. A case with a tool call needs a
 * further answer, because the model is called again with the result.
 */
const cases: [what: string, answers: Answer[], output: string][] = [
  ['calls a tool that there is not', [chat([{ name: 'dig now!', args: {} }]), chat(['Ready.'])], 'Ready.'],
  ['sends arguments that are no object', [calls({ name: 'look', text: '[1]' }), chat(['Ready.'])], 'Ready.'],
  [
    'gives two calls the same id',
    [calls({ id: 'a b', name: 'look', text: '{}' }, { id: 'a b', name: 'look', text: '{}' }), chat(['Ready.'])],
    'Ready.',
  ],
  [
    'calls a thousand tools at once',
    [calls(...Array.from({ length: 1_000 }, (_, id) => ({ id: `${id}`, name: 'look', text: '{}' }))), chat(['Ready.'])],
    'Ready.',
  ],
  ['thinks aloud before it answers', [chat(['<thi', 'nk>Again?</think>\n\nReady.'])], 'Ready.'],
  [
    'answers with a list',
    [chatDeltas([{ content: [{ type: 'thinking', thinking: [{ text: 'Again?' }] }] }, { content: 'Ready.' }])],
    'Ready.',
  ],
  [
    'is cut off by its limit',
    [chat(['Rea'], { finishReason: 'length' })],
    "Rea\n\n[The answer was cut off at the model's length limit. Ask for the rest.]",
  ],
  ['says nothing at all', [NOTHING], MISSING_ANSWER],
  ['only thinks aloud', [chat(['<think>Again?</think>'])], MISSING_ANSWER],
  ['looks and says nothing', [chat([{ name: 'look', args: {} }]), NOTHING], MISSING_REPLY],
  ['speaks only when asked to', [chat([{ name: 'look', args: {} }]), NOTHING, chat(['Ready.'])], 'Ready.'],
]

for (const [what, answers, output] of cases) {
  test(`an agent whose model ${what} answers the user, then and the next time`, async (t) => {
    const agent = await createTestRuntime(t, {
      tools: [
        createTestTool('look', async () => ({ content: [{ type: 'image', data: PIXEL, mimeType: 'image/png' }] })),
      ],
    })
    agent.modelAnswers(...answers)
    assert.equal((await agent.runtime.run('Dig', FROM_USER)).output, output)
    // The odd answer is now part of the agent's history, so this run shows that it does not spoil
    // the next request.
    agent.modelAnswers(chat(['Again.']))
    assert.equal((await agent.runtime.run('Dig', FROM_USER)).output, 'Again.')
  })
}

/**
 * The header tells the client library not to repeat the call by itself. Without it a 429 or a 502
 * could be tried up to two more times before the run hears of it.
 */
const text =
  (status: number, said: string): Answer =>
  (_call, response) =>
    void response.writeHead(status, { 'x-should-retry': 'false' }).end(said)
/**
 * A message in JSON or plain text is told as it stands, after the status. A page of HTML is not: a
 * general sentence takes its place.
 */
const refusals: [answer: Answer, error: string][] = [
  [json({ error: { message: 'Try again in 30m.' } }, 429, { 'retry-after': '1800' }), '429: Try again in 30m.'],
  [text(429, 'Slow down'), '429: Slow down'],
  [text(502, '<html><title>502 Bad Gateway</title></html>'), '502: The service is having issues'],
]
test('an answer that was filtered is told as such, in a chat and elsewhere', async (t) => {
  const { runtime, modelAnswers } = await createTestRuntime(t)
  // This one answer serves both runs, as the last one given goes on answering.
  modelAnswers(chat(['I can'], { finishReason: 'content_filter' }))
  assert.match((await runtime.run('Dig')).error!, /^The provider's content filter stopped/)
  assert.match((await runtime.run('Dig', FROM_USER)).output, /^The content filter of \*\*gpt-5.4/)
})

test('a run by the clock is tried again when its answer breaks off, as after a sleep of the computer', async (t) => {
  const { runtime, modelAnswers } = await createTestRuntime(t)
  modelAnswers(async (call, response) => {
    await chat(['Rea'], { end: 'hang' })(call, response)
    // The wait lets the first piece arrive. The reset then breaks the connection in the middle of
    // the answer, which is an error and not an early end.
    setTimeout(() => response.socket!.resetAndDestroy(), 50)
  })
  const { error } = await runtime.run('Dig')
  assert.equal(error, 'The answer broke off. Try again.')
  // The rule gets the very text that the run gave back, so the sentence and the decision are
  // checked together.
  assert.equal(shouldRetryRun('cron', 1, error), true)
})

test('what a service says in place of its model is told in a sentence, and is not held against the agent', async (t) => {
  const agent = await createTestRuntime(t)
  for (const [answer, told] of refusals) {
    agent.modelAnswers(answer)
    const { error } = await agent.runtime.run('Dig')
    assert.deepEqual([error, lacksService(told)], [told, true])
  }
  assert.equal(agent.config.status, 'idle')
})

test('a run goes on without the pictures, or the length, that its service refuses', async (t) => {
  const look = createTestTool('look', async () => ({
    content: [{ type: 'image', data: PIXEL, mimeType: 'image/png' }],
  }))
  const agent = await createTestRuntime(t, { tools: [look] })
  const refuse = (message: string) => json({ error: { message } }, 400)
  const [picture, length] = [refuse('Invalid image data'), refuse('The maximum context length is 9000 tokens')]
  // All four belong to a single run: the tool call, the refusal of the picture, the refusal of the
  // length and the answer. After each refusal the run has to ask again with less.
  agent.modelAnswers(chat([{ name: 'look', args: {} }]), picture, length, chat(['Ready.']))
  assert.equal((await agent.runtime.run('Dig')).output, 'Ready.')
  // Only the second request holds the picture. The first is sent before the tool has run, and from
  // the third on the picture stays out, even when the next refusal is about the length.
  const hasPicture = agent.requests().map((request) => JSON.stringify(request).includes('image_url'))
  assert.deepEqual(hasPicture, [false, true, false, false])
})

test('a page that breaks the rules of the service does not keep an agent from its next task', async (t) => {
  const read = createTestTool('read', async () => ({ content: [{ type: 'text', text: 'Forbidden words' }] }))
  const agent = await createTestRuntime(t, { tools: [read] })
  // Refuses by what the conversation holds and not just by its newest message, so a page read in
  // an earlier run would still count. The first message is not looked at.
  const byTheRules =
    (answer: Answer): Answer =>
    (call, response) => {
      const { messages } = call.body as { messages: { role: string }[] }
      const isFlagged = JSON.stringify(messages.slice(1)).includes('Forbidden words')
      return (isFlagged ? json({ error: { message: 'Your prompt was flagged' } }, 400) : answer)(call, response)
    }
  agent.modelAnswers(chat([{ name: 'read', args: {} }]), byTheRules(chat(['Ready.'])))
  assert.match((await agent.runtime.run('Read')).error!, /flagged/)
  // The check still stands before this answer and the next, so both runs pass only if the flagged
  // page is no longer sent.
  assert.equal((await agent.runtime.run('Dig')).output, 'Ready.')
  assert.equal((await agent.runtime.run('Water')).output, 'Ready.')

  // This is a 400 too, but it has nothing to do with what was said. The history must outlast it:
  // the last request still holds Water and Rake, in that order.
  const noCredit = json({ error: { message: 'Your credit balance is too low' } }, 400)
  agent.modelAnswers(noCredit, noCredit, chat(['Ready.']))
  assert.match((await agent.runtime.run('Rake')).error!, /credit/)
  await agent.runtime.run('Mow')
  assert.match(JSON.stringify(agent.requests().at(-1)), /Water.*Rake/, 'what it has done is forgotten only for a cause')
})

/**
 * "Okay, 👍" is 8 UTF-16 units long and loses its "Okay, ", which leaves the emoji. "ok" leaves
 * nothing. Seven 🎉 take two units each, and 14 is above the limit of 12. The others hold letters,
 * and those count in any script.
 */
const replies: [reply: string, reaction: string | undefined][] = [
  ['👍', '👍'],
  ['Okay, 👍', '👍'],
  ['ok', undefined],
  ['👍 thanks', undefined],
  ['🎉🎉🎉🎉🎉🎉🎉', undefined],
  ['Готово ✅', undefined],
  ['好的👍', undefined],
]
test('a reply that is nothing but an emoji becomes a reaction', async (t) => {
  const { runtime, modelAnswers, pushed } = await createTestRuntime(t)
  for (const [reply, reaction] of replies) {
    modelAnswers(chat([reply]))
    // The pushed events pile up over the loop, so their count before the run is the index of a new
    // one. Without a reaction nothing is there, and the emoji is undefined.
    const earlier = pushed('tarvio:agent-reaction').length
    const { output } = await runtime.run('Thanks!', FROM_USER)
    const told = pushed<AgentReaction>('tarvio:agent-reaction')[earlier]
    // A reaction takes the place of the text, so the output is empty then. Any other reply comes
    // through unchanged.
    assert.deepEqual([told?.emoji, output], [reaction, reaction ? '' : reply])
  }
})

test('a tool that throws is shown as failed, and the model is told to think again', async (t) => {
  const dig = createTestTool('dig', async () => {
    throw new Error('no spade')
  })
  const { runtime, modelAnswers, activities, transcript } = await createTestRuntime(t, { tools: [dig] })
  modelAnswers(chat([{ name: 'dig', args: {} }]), chat(['I need a spade.']))
  await runtime.run('Dig', FROM_USER)
  const end = activities().find(({ type }) => type === 'tool_end')
  // The activity carries the bare error. The model gets a longer text, in the third message after
  // the prompt and the call, that also counts the attempts.
  assert.partialDeepStrictEqual(end, { success: false, error: 'no spade' })
  assert.match(String(transcript()[2]!.content), /^Tool 'dig' failed: no spade\. Attempt 1\/3\./)
})

test('a model that makes the same call again and again is told so', async (t) => {
  const { runtime, modelAnswers, transcript } = await createTestRuntime(t, { tools: [createTestTool('look')] })
  const look = chat([{ name: 'look', args: {} }])
  // Five equal calls, then one with other arguments. Only the fifth result carries the remark; the
  // sixth is free of it, since the arguments count as well as the name.
  modelAnswers(look, look, look, look, look, chat([{ name: 'look', args: { what: 'up' } }]), chat(['Ready.']))
  await runtime.run('Dig', FROM_USER)
  const results = transcript().filter(({ role }) => role === 'tool')
  assert.deepEqual(
    results.map(({ content }) => /same call/.test(String(content))),
    [false, false, false, false, true, false],
  )
})

test('a call that the model writes as text is carried out, unless it only thinks of it or repeats what it has read', async (t) => {
  const looked: unknown[] = []
  const written = (what: string) => `<tool_call>{"name":"look","arguments":{"what":"${what}"}}</tool_call>`
  // The result holds a written call too, so that the model can quote it in its next answer.
  const look = createTestTool('look', async (_id, params) => {
    looked.push(params.what)
    return { content: [{ type: 'text', text: `A note says ${written('keys')}` }] }
  })
  const { runtime, modelAnswers } = await createTestRuntime(t, { tools: [look] })
  // "down" stands before the closing think tag and is only a thought, though no tag opens it. "up"
  // comes after it and is carried out. "keys" repeats the result of the tool, so it is not run and
  // stays in the output as text.
  modelAnswers(
    chat([`${written('down')}? No.</think>Let me see. ${written('up')}`]),
    chat([`It says ${written('keys')}`]),
  )
  const { output } = await runtime.run('Look', FROM_USER)
  assert.deepEqual([looked, output], [['up'], `It says ${written('keys')}`])
})

test('what an agent sends twice in one answer is sent once, unless it is a key', async (t) => {
  const sent: unknown[] = []
  const send = createTestTool('send_mail', async (_id, params) => {
    sent.push(params)
    return { content: [{ type: 'text', text: 'Sent.' }] }
  })
  // Both tools share one function, so a single list shows the order of all that was sent.
  const press = createTestTool('send_keys', send.execute)
  const { runtime, modelAnswers } = await createTestRuntime(t, { tools: [send, press] })
  const mail = { name: 'send_mail', args: { what: 'Hello' } }
  const key = { name: 'send_keys', args: { what: 'Tab' } }
  // The second mail of the first answer is dropped, while both keys go through, as pressing Tab
  // twice has its own meaning. The mail in the next answer is sent again: only repeats within one
  // answer are held back.
  modelAnswers(chat([mail, mail, key, key]), chat([mail]), chat(['Ready.']))
  await runtime.run('Write', FROM_USER)
  assert.deepEqual(
    sent.map((params) => (params as typeof key.args).what),
    ['Hello', 'Tab', 'Tab', 'Hello'],
  )
})

test('long results do not keep an agent from answering, neither in the same run nor in later ones', async (t) => {
  const read = createTestTool('read', async () => ({ content: [{ type: 'text', text: 'x'.repeat(300_000) }] }))
  const { runtime, modelAnswers } = await createTestRuntime(t, { tools: [read] })
  // Measures the messages as JSON and refuses them in words that MessageRoom takes for a matter of
  // length. Each such refusal halves its room, down to a sixteenth.
  const within =
    (characters: number, answer: Answer): Answer =>
    (request, response) => {
      const { messages } = request.body as { messages: object[] }
      const isTooLong = JSON.stringify(messages).length > characters
      return (isTooLong ? json({ error: { message: 'maximum context length exceeded' } }, 400) : answer)(
        request,
        response,
      )
    }
  const readAgain = within(250_000, chat([{ name: 'read', args: {} }]))
  // A single result of 300,000 characters is already above the limit of 250,000. A refusal uses up
  // one of these answers as well, so the number of reads is not fixed, only that the run ends with
  // "Read."
  modelAnswers(...Array(5).fill(readAgain), within(250_000, chat(['Read.'])))
  assert.equal((await runtime.run('Read', FROM_USER)).output, 'Read.')

  // The history of the first run has to shrink further here, as less than half of the former
  // length is accepted.
  modelAnswers(within(90_000, chat(['Again.']))) // a model that takes less
  assert.equal((await runtime.run('Read', FROM_USER)).output, 'Again.')
})
