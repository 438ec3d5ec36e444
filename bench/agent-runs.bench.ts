/*
 * Measures whether an agent slows down as its past grows, and what it costs to have many agents.
 * Runs are compared between an agent with a long history and one with a short history, the
 * messages for the model between a long and a short conversation, and loading agents with making
 * as many folders. Preparation happens before the clock starts. What has to be undone gathers in
 * one list, which is worked off at the end even after a failure.
 */
import { appendFileSync, mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Message } from '@earendil-works/pi-ai'
import { Conversation } from '../main/agents/runtime/run/conversation/conversation.ts'
import { buildRequestMessages } from '../main/agents/runtime/run/conversation/request-messages.ts'
import { createTestConfig, createTestRuntime } from '../main/agents/runtime/run/runtime-fixture.ts'
import { chat } from '../test/fakes/outside.ts'
import { type Figure, timeInTurns } from './figure.ts'

const MEGABYTE = 1_000_000
const ROUNDS = 20
const AGENTS = 1_000
const LINE = JSON.stringify({ timestamp: 1, role: 'assistant', content: 'All is well. '.repeat(20) })

export async function measure(): Promise<Figure[]> {
  const cleanups: (() => unknown)[] = []
  try {
    // Stands in for the context of a test, of which the fixture needs only a way to register
    // cleanups.
    const t = { after: (cleanup: () => unknown) => void cleanups.push(cleanup) }
    return [
      await measureRuns(t, 'a run of an agent with 10,000 earlier ones', 'with 10', [10_000, 10], leaveRuns),
      await measureRuns(t, 'a run of an agent with a transcript of 200 MB', 'of 1 MB', [200, 1], leaveTranscript),
      await measureCalls(),
      await measureLoading(t),
    ]
  } finally {
    // The last one registered goes first, and each is awaited. So the runtimes of measureLoading
    // are closed before the agent in whose folder they live is cleaned up.
    for (const cleanup of cleanups.reverse()) await cleanup()
  }
}

type Cleanup = Parameters<typeof createTestRuntime>[0]

/**
 * Sets up one agent for each amount and times their runs in turns. The first amount gives the
 * figure and the second the yardstick.
 */
async function measureRuns(
  t: Cleanup,
  figure: string,
  yardstick: string,
  amounts: number[],
  leave: (agentDir: string, amount: number) => void,
): Promise<Figure> {
  const agents = []
  for (const amount of amounts) {
    const agent = await createTestRuntime(t)
    // The runs follow each other quickly on a single day, and a budget that is used up must not
    // stop them halfway.
    agent.config.budget.perDayTokens = Number.MAX_SAFE_INTEGER
    agent.modelAnswers(chat(['Done.']))
    // Has to come before the first run, so that this one deals with the history and the timed runs
    // don't.
    leave(agent.agentDir, amount)
    await agent.runtime.run('Go on') // sums up the earlier runs, once a day
    agents.push(agent)
  }
  const [measured, yardstickMeasured] = await timeInTurns(
    ROUNDS,
    ...agents.map(
      ({ runtime }) =>
        () =>
          runtime.run('Go on'),
    ),
  )
  return { figure, measured: measured!, yardstick, yardstickMeasured: yardstickMeasured! }
}

function leaveRuns(agentDir: string, count: number) {
  mkdirSync(join(agentDir, 'transcripts'), { recursive: true })
  for (let run = 0; run < count; run++) writeFileSync(join(agentDir, `transcripts/run-${run}.jsonl`), `${LINE}\n`)
}

/** All but the end is a hole in the file, which takes as long to read as text. */
function leaveTranscript(agentDir: string, megabytes: number) {
  const path = join(agentDir, 'transcript.jsonl')
  writeFileSync(path, '')
  // Makes the empty file longer: 200 megabytes are 200,000,000 bytes. The lines appended next
  // begin with a line break, which separates the first of them from the hole.
  truncateSync(path, megabytes * MEGABYTE)
  appendFileSync(path, `\n${LINE}`.repeat(1_000))
}

/** What the model is shown, after one more call of a tool. */
async function measureCalls(): Promise<Figure> {
  const [measured, yardstickMeasured] = await timeInTurns(
    ROUNDS * 10,
    ...[10_000, 20].map((count) => {
      // The conversation is prepared here, outside the returned function, so that the time covers
      // one more call and building the messages anew.
      const conversation = new Conversation(() => {})
      conversation.beginRun()
      conversation.add({ role: 'user', content: 'Go on', timestamp: 1 })
      const goOn = (id: number) => {
        conversation.add({
          role: 'assistant',
          content: [{ type: 'toolCall', id: `${id}`, name: 'look', arguments: {} }],
        } as unknown as Message)
        const content = [{ type: 'text', text: LINE }]
        conversation.add({ role: 'toolResult', toolCallId: `${id}`, toolName: 'look', content } as unknown as Message)
      }
      // Each call adds two messages, the call and its result, so half as many calls are needed:
      // 5,000 for 10,000 messages. Their ids end at 4,999, so the later id 10,000 is none of them.
      for (let id = 0; id < count / 2; id++) goOn(id)
      // Built once beforehand, so that the first timed round is not also the first time that
      // messages are built from this conversation.
      buildRequestMessages(conversation.look(), '')
      return () => {
        goOn(count)
        buildRequestMessages(conversation.look(), '')
      }
    }),
  )
  return {
    figure: 'what a model is shown of 10,000 messages',
    measured: measured!,
    yardstick: 'of 20',
    yardstickMeasured: yardstickMeasured!,
  }
}

async function measureLoading(t: Cleanup): Promise<Figure> {
  const agent = await createTestRuntime(t)
  const runtimes: { close(): Promise<void> }[] = []
  // The list is read when the cleanup runs, so it also covers the runtimes that are added after
  // this line.
  t.after(() => Promise.all(runtimes.map((runtime) => runtime.close())))
  // Goes on counting through all rounds and through both functions, so that no id or folder is
  // used twice.
  let made = 0
  const [measured, yardstickMeasured] = await timeInTurns(
    3,
    () => {
      for (let count = 0; count < AGENTS; count++) {
        const id = `agent-${made++}`
        // Each agent has a department of its own, so none shares one with another.
        const config = createTestConfig({ id, departmentId: id })
        runtimes.push(agent.createRuntime({ config, agentDir: join(agent.agentDir, id) }))
      }
    },
    () => {
      for (let count = 0; count < AGENTS; count++)
        mkdirSync(join(agent.agentDir, `bare-${made++}`), { recursive: true })
    },
  )
  return {
    figure: 'loading 1,000 agents',
    measured: measured!,
    yardstick: 'making 1,000 folders',
    yardstickMeasured: yardstickMeasured!,
  }
}
