/** How runs end when somebody ends them. */
import assert from 'node:assert/strict'
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { chat } from '../../../../test/fakes/outside.ts'
import { createTestRuntime, createTestTool } from './runtime-fixture.ts'
import { toolTextResult } from './tools/agent-tool.ts'

const FROM_USER = { source: 'agent_message', requestedBy: 'user' } as const

/** The model calls a tool that takes until the test lets it go on. */
async function startSlowRun(t: Parameters<typeof createTestRuntime>[0], options = {}) {
  // `started` tells the test that the tool has been called and hands over its signal. `result`
  // keeps the tool waiting until `finishTool` is called.
  const started = Promise.withResolvers<AbortSignal>()
  const result = Promise.withResolvers<{ content: [] }>()
  const slow = createTestTool('slow', (_id, _params, signal) => {
    started.resolve(signal)
    return result.promise
  })
  const agent = await createTestRuntime(t, { tools: [slow, createTestTool('reflect')] })
  // The first answer holds two calls, so there is a further one beside the slow tool. "Ready." is
  // reached only if the model is asked again.
  agent.modelAnswers(chat(['On it.', { name: 'slow', args: {} }, { name: 'reflect', args: {} }]), chat(['Ready.']))
  const run = agent.runtime.run('Dig', options)
  // Returns when the tool is already running, so the caller meets the run in the middle of a call.
  // `run` is wrapped in an object: returned by itself, it would be awaited here and never settle.
  return { ...agent, run, signal: await started.promise, finishTool: () => result.resolve({ content: [] }) }
}

test('after Stop the run ends at once: no tool goes on, and no model is asked any more', async (t) => {
  const { runtime, run, signal, config, requests, transcript, activities, finishTool } = await startSlowRun(
    t,
    FROM_USER,
  )
  // Queued behind the first run. Stop has to end this one as well, with no output and no tokens
  // used, since it never reached the model.
  const waiting = runtime.run('And water')
  runtime.stop()
  assert.partialDeepStrictEqual(await run, { output: 'On it.', wasStopped: true })
  assert.deepEqual(await waiting, { output: '', tokensUsed: 0, wasStopped: true })
  // Released only after both runs have answered, which shows that neither waited for the tool.
  finishTool()
  assert.ok(signal.aborted)
  assert.deepEqual([config.status, requests().length], ['stopped', 1])
  // Both calls get a result in the transcript although the run was cut off, so no call is left
  // without an answer.
  assert.deepEqual(
    transcript().flatMap(({ role, content }) => (role === 'tool' ? [content] : [])),
    ['Stopped.', 'Operation aborted'],
  )
  assert.equal(activities().at(-1)!.type, 'run_done')
  // The message gets the text of the stopped run back, and the count of requests stays at 1: the
  // model was not asked.
  assert.deepEqual(await runtime.sendMessage('Better'), { output: 'On it.' })
  assert.equal(requests().length, 1)
})

test('a stopped agent hears nothing until it is started again', async (t) => {
  const { runtime, config, services, wakes } = await createTestRuntime(t)
  const bus = services.agentEventBuses.getAgentEventBus()
  const tell = () => bus.sendTo('bob', 'ann', { content: 'Hello' })
  tell()
  runtime.stop()
  tell()
  // Setting the status by hand stands for a new start. Of the three messages, the one sent while
  // the agent was stopped wakes nobody, so two wakes are expected.
  config.status = 'idle'
  tell()
  assert.deepEqual(wakes, Array(2).fill(['ann', 'Direct message from bob']))
})

test('an agent that is mentioned in a channel is told what was said there before', async (t) => {
  const { services, wakes } = await createTestRuntime(t)
  const { channelStore, agentEventBuses } = services
  const { id: channelId } = channelStore.createChannel({ name: 'garden', createdBy: 'user' })
  const say = (body: string) => channelStore.postMessage({ channelId, authorKind: 'user', authorId: 'user', body })
  say('Roses or tulips?')
  const { id: messageId, body: content } = say('@ann which ones?')
  const author = { authorKind: 'user', authorDisplayName: 'User' } as const
  const message = { channelId, channelName: 'garden', messageId, parentMessageId: null, content, ...author }
  // The event is emitted by hand and carries the id of the second post, so that the agent can tell
  // the mention from what came before it.
  agentEventBuses.getAgentEventBus().emitEvent('user', { type: 'channel.message', toAgentId: 'ann', ...message })
  // The mention comes first, then the earlier post. The pattern allows just one line of history
  // before the channel id, so the mention must not be repeated there.
  assert.match(
    `${wakes[0]![1]}`,
    /message:\n@ann which ones\?\n\nRecent .+:\n\[User\]: Roses or tulips\?\n\nchannelId: /,
  )
})

test('Stop ends the wait for an approval, and a late click changes nothing', async (t) => {
  const refusals: (string | null)[] = []
  const { runtime, config, pushed, modelAnswers } = await createTestRuntime(t, {
    tools: (setting) => [
      createTestTool('ask', async () => {
        // Keeps what the tool is told when the wait ends, to be checked after the run.
        refusals.push(await setting.requestApproval({ toolName: 'ask', toolDescription: 'Cut', parameters: {} }))
        return { content: [] }
      }),
    ],
    services: {
      // A notification that fails must not end the wait for the approval, nor the run.
      notify() {
        throw new Error('No notifications here')
      },
    },
    hooks: { onStatusChange: (status) => status === 'pending_approval' && setImmediate(() => runtime.stop()) },
  })
  modelAnswers(chat([{ name: 'ask', args: {} }]))
  await runtime.run('Cut the hedge')
  const [request] = pushed<{ approvalId: string }>('tarvio:agent-approval-request')
  // The click arrives when the run is over. The status has to stay as Stop left it, and the tool
  // has already had its refusal.
  runtime.resolveApproval(request!.approvalId, true)
  assert.equal(config.status, 'stopped')
  assert.match(`${refusals}`, /^not approved/)
})

test('a tool that goes on after Stop does not open the browser again', async (t) => {
  const failure = Promise.withResolvers<unknown>()
  const { runtime, modelAnswers } = await createTestRuntime(t, {
    tools: ({ parts: { browser } }) => [
      createTestTool('browse', async () => {
        // The session is fetched before Stop, because there are two ways back to the browser:
        // asking for a session again, and opening one that is still held. Both have to fail.
        const session = browser.getSession()
        runtime.stop()
        assert.throws(() => browser.getSession(), /closed/)
        // The message leaves the tool through a promise of its own, as the stopped run may end
        // before the tool does.
        failure.resolve(await session.open().catch((error) => error.message))
        return { content: [] }
      }),
    ],
  })
  modelAnswers(chat([{ name: 'browse', args: {} }]))
  await runtime.run('Look for seeds')
  assert.equal(await failure.promise, 'The browser was closed.')
})

test('a run that takes too long has failed, and the next one begins when it has ended', async (t) => {
  const { runtime, run, config } = await startSlowRun(t)
  const next = runtime.run('And water')
  // Ends the current run only. In contrast to `stop`, the queued run goes on and gets the second
  // answer of the model, and the agent ends up idle.
  runtime.endRun('timed out')
  assert.partialDeepStrictEqual(await run, { output: 'Error: timed out', error: 'timed out' })
  assert.partialDeepStrictEqual(await next, { output: 'Ready.' })
  assert.equal(config.status, 'idle')
})

test('an answer counts that was complete when the time was up', async (t) => {
  const { runtime, modelAnswers, requests } = await createTestRuntime(t, { tools: [createTestTool('reflect')] })
  // The second request is met by a function that ends the run, so time runs out after "Ready." has
  // come and while the model is being asked once more.
  modelAnswers(chat(['Ready.']), (_call, _response) => runtime.endRun('timed out'))
  const requestsBefore: number[] = []
  const result = await runtime.run('Dig', { onAnswered: () => requestsBefore.push(requests().length) })
  assert.deepEqual([result.output, result.error], ['Ready.', undefined])
  // `onAnswered` was called once, after a single request. The second request did take place, yet
  // its end leaves output and error untouched.
  assert.deepEqual([requestsBefore, requests().length], [[1], 2])
})

test('a round of a deliberation ends as soon as the agent has posted and said where it stands', async (t) => {
  const { runtime, modelAnswers, requests } = await createTestRuntime(t, {
    // Each tool adds its own name to the run's contributions, so the set grows to two once both
    // have been called.
    tools: ({ run }) =>
      (['post', 'position'] as const).map((name) =>
        createTestTool(name, async () => toolTextResult(`${run.contributions.add(name).size} done`)),
      ),
  })
  // The first run uses up the two tool calls and ends there, without a word of output. "Yes." is
  // left over for the second run.
  modelAnswers(chat([{ name: 'post', args: {} }]), chat([{ name: 'position', args: {} }]), chat(['Yes.']))
  const options = { source: 'channel_deliberation' } as const
  assert.partialDeepStrictEqual(await runtime.run('Red or white?', options), { output: '' })
  assert.equal(requests().length, 2)
  assert.partialDeepStrictEqual(await runtime.run('Red, then?', options), { output: 'Yes.' })
  // The last message is the new question. The one before it must come from the assistant, although
  // the first run ended on a tool result.
  assert.equal(requests()[2]!.messages.at(-2)!.role, 'assistant', 'some services refuse a question behind a result')
})

test('an agent learns from what it has done in a channel, and not from each answer there', async (t) => {
  const { runtime, modelAnswers, requests } = await createTestRuntime(t, {
    tools: ['reflect', 'post_to_channel', 'dig'].map((name) => createTestTool(name)),
  })
  // Counts the requests of one run. Two are needed for the tool call and the closing answer; more
  // than two mean that the agent went on to reflect.
  const callsFor = async (tool: string) => {
    const earlier = requests().length
    modelAnswers(chat([{ name: tool, args: {} }]), chat(['Done.']))
    await runtime.run('Ann?', { source: 'channel_mention' })
    return requests().length - earlier
  }
  assert.equal(await callsFor('post_to_channel'), 2)
  assert.ok((await callsFor('dig')) > 2)
})

test('a review and a round of a deliberation take the place of no lesson, and its orders do not stand in later prompts', async (t) => {
  const { runtime, agentDir, modelAnswers, requests } = await createTestRuntime(t, {
    tools: [createTestTool('reflect')],
  })
  modelAnswers(chat(['Approved.']))
  await runtime.run('Say what you think', { source: 'channel_deliberation' })
  // Holds orders as well as the submission, so that the last check can tell which of them are
  // carried into a later prompt.
  const request = 'REVIEW REQUIRED\n\nPublish nothing.\n\nSubmission: "News"\n\nRequired action: decide'
  await runtime.run(request, { source: 'review_request' })
  // One request for each run: neither was followed by a reflection. The missing playbook file
  // shows that no lesson was stored either.
  assert.equal(requests().length, 2)
  assert.equal(existsSync(join(agentDir, 'playbook.json')), false)
  await runtime.run('Dig', { source: 'cron' })
  const [instructions] = requests()[2]!.messages
  // The submission has to follow directly on its heading, so the orders in front of it are gone,
  // and the outcome follows directly on the submission.
  assert.match(instructions!.content, /Task \/ trigger:\nSubmission: "News"\n\nOutcome:\nApproved\./)
})

test('a run that begins anew, or that its agent may have started itself, is told so', async (t) => {
  const { runtime, modelAnswers, requests } = await createTestRuntime(t)
  modelAnswers(chat(['Sent.']))
  await runtime.run('Mail the list', { source: 'cron' })
  await runtime.run('Mail the list', { source: 'cron', firstAskedAt: 1 })
  await runtime.run('New file detected: a.txt', { source: 'file_watch' })
  // The last message of each request is the prompt as the model received it, with any notice
  // placed in front of the task.
  const prompts = requests().map(({ messages }) => messages.at(-1)!.content)
  assert.doesNotMatch(prompts[0]!, /second time/)
  // Only the second run was given `firstAskedAt`, and only it may carry the notice.
  assert.match(prompts[1]!, /a second time\.\]\n\nMail the list$/)
  assert.match(prompts[2]!, /If this file or change is your own work.*\n\nNew file detected: a\.txt$/)
})

test('a run that cannot begin has failed, and was not stopped', async (t) => {
  const { runtime, agentDir } = await createTestRuntime(t)
  rmSync(agentDir, { recursive: true })
  // A file now stands where the agent's folder should be, so opening anything below it fails with
  // ENOTDIR.
  writeFileSync(agentDir, '')
  // The run resolves with the error and does not reject, so callers can read `error` without a
  // catch.
  const { output, error, wasStopped } = await runtime.run('Dig')
  assert.match(error!, /^ENOTDIR/)
  assert.deepEqual([output, wasStopped], [`Error: ${error}`, undefined])
})

test('an agent that is deleted in the middle of a run does not come back', async (t) => {
  const { runtime, run, agentDir, finishTool } = await startSlowRun(t)
  // Not awaited yet: the folder has to disappear while the tool is still held up, and the tool is
  // let go only after that.
  const closed = runtime.close()
  rmSync(agentDir, { recursive: true })
  finishTool()
  await Promise.all([closed, run])
  // Checked after both have settled, when any late write would have brought the folder back.
  assert.equal(existsSync(agentDir), false)
  // A closed runtime answers a new run as stopped and does not create the folder for it.
  assert.partialDeepStrictEqual(await runtime.run('Dig'), { wasStopped: true })
  assert.equal(existsSync(agentDir), false)
})
