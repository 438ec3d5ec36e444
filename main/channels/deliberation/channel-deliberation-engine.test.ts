/*
 * Plays whole deliberations in an office fixture on a mocked clock, and checks who is asked, in
 * which order, and how the session ends. startDeliberation asks the opening question and collects
 * the runs, each of which stays unfinished until the test ends it. A test then speaks with say and
 * post, moves time with pass and reads the result with asked and session. As asked also empties
 * the list of runs, a run that is to be ended later must be taken from it before. Two tables at
 * the end check on their own how intents and stances are read from words.
 */
import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import { openOffice, settle } from '../office-fixture.ts'
import { toPlainWords } from '../plain-words.ts'
import {
  classifyDeliberationStance,
  isDeliberationPauseIntent,
  isDeliberationStartIntent,
  isDeliberationStopIntent,
} from './intents.ts'

/**
 * Must be longer than the debounce of the settings, or a round that was put off would not come due
 * within one pass.
 */
const ROUND_MS = 12_000
const THREE = ['Anna', 'Bruno', 'Carla']

beforeEach(() => {
  // Drops the timers that the test before has left behind; the mock can't be enabled a second time
  // without a reset.
  mock.timers.reset()
  // Date is mocked along with setTimeout, so a tick also moves the time that expiresAt is compared
  // with.
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000_000 })
})

/** The runs end when the test says so. */
function startDeliberation(names = THREE) {
  const runs: { agentId: string; task: string; end: () => void }[] = []
  const office = openOffice({
    names,
    // Until end is called, the engine takes the agent to be still at work and does not ask it
    // again.
    execute: (agentId, task) => new Promise<void>((resolve) => runs.push({ agentId, task, end: resolve })),
  })
  // Opens the session, but its first round waits in a timer of 0 ms, so nobody is asked before the
  // first pass.
  office.say('Team, what should we do about pricing?')
  // Reads the session anew at each call, closed ones too, since a test often ends with one.
  const session = () =>
    office.deliberationStore.listDeliberationSessions(office.channel.id, { includeClosed: true })[0]!
  // The first settle lets runs that have just ended set their timers, so that the tick can reach
  // them. The second lets the work finish that the tick has started.
  const pass = async (milliseconds: number) => {
    await settle()
    mock.timers.tick(milliseconds)
    await settle()
  }
  /** Who was asked since the last call. */
  const asked = () =>
    runs.splice(0).map(({ agentId, task }) => `${agentId}${task.includes('Write the final') ? ' concludes' : ''}`)
  return { ...office, runs, session, pass, asked }
}

test('three agents come from an objection to one conclusion, with a pause in between', async () => {
  const { channel, channelStore, deliberationStore, post, say, session, runs, pass, asked } = startDeliberation()
  // Reaches only the runs still in the list, so it has to come before asked.
  const endRuns = () => runs.forEach(({ end }) => void end())
  await pass(0)
  endRuns()
  assert.deepEqual(asked(), ['anna', 'bruno', 'carla'])
  post('anna', 'I support a higher price.')
  post('bruno', 'I disagree, we lose the small shops.')
  post('carla', 'No objection.')

  // Bruno's objection has left a further round waiting; the pause must clear it, however much time
  // passes.
  say("Let's pause this")
  await pass(10 * ROUND_MS)
  assert.deepEqual([session().status, session().consensusState.pausedReason], ['paused', 'paused by user request'])
  // Neither a wish to go on nor a new question, so the session stays paused.
  say('Thanks')
  await pass(ROUND_MS)
  assert.deepEqual(asked(), [])
  say('Keep going')
  await pass(0)
  assert.match(runs[0]!.task, /- Bruno: BLOCK — I disagree, we lose the small shops\.\n- Carla: STAND_ASIDE/)
  endRuns()
  assert.deepEqual(asked(), ['anna', 'bruno', 'carla'])

  // Takes back the only objection. The conclusion is then asked for without the debounce, from the
  // first agent in the list that supports.
  post('bruno', 'I agree if small shops keep the old price.')
  await pass(0)
  assert.equal(session().status, 'concluding')
  assert.deepEqual(asked(), ['anna concludes'])
  const conclusion = post('anna', 'Higher price, but not for small shops.')
  assert.ok(conclusion.ok)
  await pass(10 * ROUND_MS)
  assert.deepEqual([session().status, session().conclusionMessageId], ['concluded', conclusion.message.id])
  assert.deepEqual(asked(), [])
  const turns = deliberationStore.listDeliberationTurns(session().id)
  assert.deepEqual(
    turns.map(({ kind }) => kind),
    ['stance', 'challenge', 'vote', 'stance', 'conclusion'],
  )
  // Four messages of the user and five of the agents: the engine itself posts nothing.
  assert.equal(channelStore.listMessages(channel.id).length, 9)
})

test('an agent that still works is not asked again, so after a stop nothing more is queued', async () => {
  const { post, say, runs, pass, asked, session } = startDeliberation()
  await pass(0)
  const [anna, bruno] = runs
  assert.equal(asked().length, 3)
  // Each pass brings a round, but all three are still at work. Such a round ends before it is
  // counted, so round stays at 1.
  for (let round = 0; round < 5; round++) {
    post('anna', `Here is fact ${round}`)
    say(`Think of customer ${round}`)
    await pass(ROUND_MS)
  }
  assert.deepEqual(asked(), [])
  assert.equal(session().round, 1)

  // Anna has missed rounds in which something new was said, so one is made up for her; Bruno and
  // Carla are still busy and are not asked.
  anna!.end()
  await pass(ROUND_MS)
  assert.deepEqual(asked(), ['anna'])
  say('Stop discussing this')
  assert.partialDeepStrictEqual(post('bruno', 'One more thing'), { ok: false, reason: 'talk_ended' })
  // Bruno has missed rounds too, but a closed session gets none made up.
  bruno!.end()
  await pass(10 * ROUND_MS)
  assert.deepEqual([session().status, ...asked()], ['closed'])
})

// Once the question is gone, a post is refused for the same reason as after a stop.
test('nobody answers a question any more that the user has deleted', async () => {
  const { channelStore, post, pass, session } = startDeliberation()
  await pass(0)
  channelStore.deleteMessage(session().rootMessageId)
  assert.partialDeepStrictEqual(post('anna', 'I support it'), { ok: false, reason: 'talk_ended' })
})

test('agents that have nothing to say do not keep each other at work', async () => {
  const { say, runs, pass } = startDeliberation()
  await pass(0)
  // Starts a round while all three work, so each of them is marked as having missed one.
  say('Think of the small shops')
  await pass(0)
  const order: string[] = []
  // Each agent that ends is asked once more. These made-up rounds are marked as repeated and don't
  // count as missed by the others, so it stops after 3 + 3 runs. The limit of 10 keeps the test
  // from running for ever if that breaks.
  for (let run = runs.shift(); run && order.length < 10; run = runs.shift()) {
    order.push(run.agentId)
    run.end()
    await pass(ROUND_MS)
  }
  assert.deepEqual(order, ['anna', 'bruno', 'carla', 'anna', 'bruno', 'carla'])
})

test('one conclusion is asked for, although the last supporter also records its position', async () => {
  const { post, channelDeliberationEngine, runs, pass, asked, session } = startDeliberation(['Anna', 'Bruno'])
  await pass(0)
  asked()
  post('anna', 'I support it')
  post('bruno', 'I agree')
  await pass(0)
  const [conclusion] = runs
  // Finds consensus a second time while Anna is writing. Her unfinished run is only marked, and
  // nobody else is asked.
  channelDeliberationEngine.recordPositionFromAgent({ sessionId: session().id, agentId: 'bruno', position: 'support' })
  await pass(ROUND_MS)
  assert.deepEqual(asked(), ['anna concludes'])

  // A run that ends while the session is still concluding counts as failed, so the next supporter
  // gets the task.
  conclusion!.end() // without having written one
  await pass(ROUND_MS)
  const [again] = runs
  assert.deepEqual(asked(), ['bruno concludes'])
  // Bruno is the one writing now, so his own position must not bring another request. Once he too
  // ends without a conclusion, nobody able is left and the session pauses.
  channelDeliberationEngine.recordPositionFromAgent({ sessionId: session().id, agentId: 'bruno', position: 'support' })
  again!.end()
  await pass(ROUND_MS)
  assert.deepEqual(asked(), [])
})

test('who can take part no more does not keep the others from a decision', async () => {
  const { agents, channel, channelStore, post, pass, asked } = startDeliberation([...THREE, 'Dora'])
  await pass(0)
  asked()
  post('carla', 'I disagree')
  // Carla has objected but can't work, and Dora is no longer a member. Two present agents remain,
  // the fewest that may decide without the other participants.
  agents[2]!.status = 'paused'
  channelStore.removeChannelMember(channel.id, 'dora')
  post('anna', 'I support it')
  post('bruno', 'No objection')
  await pass(0)
  assert.deepEqual(asked(), ['anna concludes'])
})

test('an agent whose runs fail neither keeps the others at work nor the conclusion from them', async () => {
  const asked: string[] = []
  const office = openOffice({
    names: [...THREE, 'Dora'],
    async execute(agentId, task) {
      asked.push(agentId)
      const isConclusion = task.includes('Write the final')
      // Carla fails each time, Anna only at the conclusion, and Bruno ends without writing one,
      // which leaves it to Dora.
      if (agentId === 'carla' || (agentId === 'anna' && isConclusion)) throw new Error('No API key')
      if (agentId === 'bruno' && isConclusion) return // it has used up its budget
      await settle()
      office.post(agentId, 'I support it')
    },
  })
  office.say('Team, what should we do about pricing?')
  for (let round = 0; round < 20; round++) {
    await settle()
    mock.timers.tick(ROUND_MS)
  }
  assert.equal(office.deliberationStore.listDeliberationSessions(office.channel.id)[0]!.status, 'concluded')
  // Seven runs will do: four in the first round, then Anna, Bruno and Dora for the conclusion.
  // Asking failing agents over and over would soon pass ten.
  assert.ok(asked.length < 10, `${asked}`)
})

test('an agent that works again after a failure is heard like the others', async () => {
  let failures = 0
  const { post, say, deliberationStore, channel } = openOffice({
    names: THREE,
    async execute(agentId) {
      if (agentId === 'carla' && failures++ === 0) throw new Error('No network')
      await new Promise(() => {})
    },
  })
  say('Team, what should we do about pricing?')
  await settle()
  mock.timers.tick(0)
  await settle()
  // Carla comes first, so that her objection already stands when the other two agree. Having said
  // something, she counts again despite the failed run.
  for (const [agentId, text] of Object.entries({ carla: 'I disagree', anna: 'I support it', bruno: 'I agree' }))
    post(agentId, text)
  // Without her objection, Anna and Bruno would have brought the session to 'concluding', which
  // this getter also returns; hence the look at the status.
  assert.equal(deliberationStore.getActiveDeliberationSession(channel.id)!.status, 'active')
})

test('a declared position holds whatever the reasons read like, and these are no conclusion', async () => {
  const { post, channelDeliberationEngine, channelBridgeMethods, runs, pass, asked, session } = startDeliberation([
    'Anna',
    'Bruno',
  ])
  const declare = (agentId: string) =>
    channelDeliberationEngine.recordPositionFromAgent({ sessionId: session().id, agentId, position: 'support' })
  await pass(0)
  // Anna's run from the first round, kept so that it can end later, while she also has the task of
  // concluding.
  const [ofAnna] = runs
  asked()
  declare('anna')
  post('anna', 'The numbers are in the table, and the risk is small.')
  const stance = { deliberation_session_id: session().id, position: 'SUPPORT' }
  const { agent_record_deliberation_position: declareFromCli } = channelBridgeMethods
  assert.ok('error' in (await declareFromCli({ ...stance, agent_id: 'stranger' })))
  assert.equal((await declareFromCli({ ...stance, agent_id: 'bruno' }))['ok'], true)
  // Consensus stands since Bruno's declaration and the request for a conclusion waits in its
  // timer, so this post is neither a conclusion nor a new position.
  post('bruno', 'So are the costs.')
  await pass(0)
  assert.deepEqual(asked(), ['anna concludes'])
  // Both still have a run from the first round, so neither post may end the talk, not even that of
  // Anna, who has been asked to conclude.
  for (const agentId of ['anna', 'bruno']) post(agentId, 'We could ask for more.')
  ofAnna!.end()
  await pass(0)
  assert.equal(session().status, 'concluding')
  // With her old run ended, Anna's only unfinished run is the conclusion, so this post is taken
  // for it.
  const conclusion = post('anna', 'We sell it for 900 euros.')
  assert.ok(conclusion.ok)
  assert.partialDeepStrictEqual(session(), { status: 'concluded', conclusionMessageId: conclusion.message.id })
})

test('a deliberation ends with its time, its turns and its agents', async () => {
  const alone = startDeliberation(['Anna', 'Bruno'])
  // Takes effect before the first round runs: two participants, but only one of them able to work.
  alone.agents[0]!.status = 'stopped'
  await alone.pass(0)
  assert.match(alone.session().consensusState.pausedReason!, /^only one eligible participant remains/)
  alone.agents[1]!.status = 'stopped'
  alone.channelDeliberationEngine.resumeSession(alone.session().id)
  await alone.pass(0)
  assert.equal(alone.session().consensusState.pausedReason, 'no eligible channel agents available')

  const { channelDeliberationEngine, session, say, pass, prompts } = startDeliberation()
  await pass(0)
  const record = () =>
    channelDeliberationEngine.recordPositionFromAgent({ sessionId: session().id, agentId: 'anna', position: 'open' })
  // The 120th position reaches the limit on turns. 'open' brings no consensus, which would
  // otherwise end the loop early.
  for (let turn = 0; turn < 120; turn++) record()
  assert.equal(session().consensusState.pausedReason, 'safety pause after 120 deliberation turns')
  channelDeliberationEngine.resumeSession(session().id)
  await pass(86_400_000)
  // The overdue session ends when the user speaks again, and the message still reaches an agent as
  // an ordinary one.
  say('Good morning')
  assert.equal(session().status, 'expired')
  await settle()
  assert.match(prompts.at(-1)!.prompt, /Good morning/)

  const { asked, ...later } = startDeliberation()
  later.say('Pause this')
  await later.pass(2 * 86_400_000)
  // The paused session is two days old, past its time, so the question opens a new one instead of
  // resuming it.
  later.say('Team, what should we do about the logo?')
  await later.pass(0)
  assert.deepEqual(asked(), ['anna', 'bruno', 'carla'])
})

test('no round starts after the account was left', async () => {
  const { channelDeliberationEngine, pass, asked } = startDeliberation()
  // The round of the opening question is still waiting in its timer at this point.
  channelDeliberationEngine.close()
  await pass(ROUND_MS)
  assert.deepEqual(asked(), [])
})

/**
 * Each text is followed by what it must mean; an empty rest stands for none of the three. The last
 * text has 240,000 characters, so a pattern whose work grows much faster than its input would show
 * here.
 */
const intents: [text: string, ...meant: string[]][] = [
  ['Team, let’s DISCUSS options', 'start'],
  ['Each department should research this', 'start'],
  ['all plans', ...[]],
  ['Please stop the whole discussion', 'stop'],
  ['OK enough', 'stop'],
  ['Stop!', 'stop'],
  ['Pause, please.', 'pause'],
  ['This has to stop', ...[]],
  ['Could you park that topic', 'pause'],
  ['Hold off', 'pause'],
  [`${'end '.repeat(60_000)}`, ...[]],
]
for (const [text, ...meant] of intents) {
  test(`"${text.slice(0, 40)}" means ${meant.join(', ') || 'nothing special'}`, () => {
    const words = toPlainWords(text)
    const found = [
      isDeliberationStartIntent(words) && 'start',
      isDeliberationStopIntent(words) && 'stop',
      isDeliberationPauseIntent(words) && 'pause',
    ]
    // The whole list is compared, so a text that also matches a second intent fails.
    assert.deepEqual(found.filter(Boolean), meant)
  })
}

/**
 * The first text both objects and agrees, and the objection must win; the second contains the word
 * "objection" without being one.
 */
const stances: [text: string, position: string][] = [
  ["I can't support that, though I agree in part", 'block'],
  ['No objection, looks right', 'stand_aside'],
  ["I'm aligned", 'support'],
  ['Here is more data', 'open'],
]
for (const [text, position] of stances) {
  test(`an agent that says "${text}" is at ${position}`, () => {
    assert.equal(classifyDeliberationStance(toPlainWords(text)).position, position)
  })
}
