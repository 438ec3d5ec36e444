import OpenAI from 'openai'
import { createTestEngine, MODEL } from '../main/engine/engine-fixture.ts'
import type { MainChatMessage } from '../main/engine/main-chat-session.ts'
import { chat } from '../test/fakes/outside.ts'
import { type Figure, timeInTurns } from './figure.ts'

const MESSAGES = 10_000
/**
 * Counts the tool calls within one turn; how often a turn is timed is the 20 given to timeInTurns.
 */
const ROUNDS = 10

export async function measure(): Promise<Figure[]> {
  const endings: (() => unknown)[] = []
  // The tool returns at once, so the time of a turn is that of the engine and the requests around
  // it.
  const work = {
    ...{ name: 'work', description: 'Works.', execute: () => ({ success: true }) },
    parameters: { type: 'object' as const, properties: {}, required: [] },
  }
  const { engine, outside, memory } = await createTestEngine(
    { after: (run) => void endings.push(run as () => unknown) },
    { tools: [work] },
  )
  memory.saveExchange = () => {} // or each answer would be measured with more notes to search
  const messages = Array.from({ length: MESSAGES }, (_, index): MainChatMessage => {
    const content = `Message ${index}: ${'some more words '.repeat(10)}`
    // Roles alternate from the user's at 0, so the last of the 10,000, at 9,999, is the
    // assistant's and a new question follows on properly.
    return { role: index % 2 ? 'assistant' : 'user', content, timestamp: index }
  })
  engine.setPersistence({
    // Nothing is saved, so the long conversation offers the same 10,000 messages in each round.
    saveSession() {},
    holdsSession: () => true,
    loadSessionRecord: (sessionId) => {
      const stored = sessionId === 'long' ? messages : []
      return { sessionId, projectPath: null, createdAt: 0, updatedAt: 0, model: 'gpt-5.4', messages: stored }
    },
    listSessions: () => [],
    loadSessionTimeline: () => [],
  })
  const ask = async (sessionId: string) => {
    // Restored before each question, so that a round starts from the stored history and not from
    // the answers of earlier rounds.
    engine.restoreSession('tab', sessionId)
    await engine.sendMessage({ text: 'Hello', tabId: 'tab' })
  }
  const client = new OpenAI({ apiKey: 'key', baseURL: `${outside.base}/model` })
  const askBare = async (history: MainChatMessage[]) => {
    const request = { model: 'm', messages: history.map(({ role, content }) => ({ role, content }) as never) }
    // The empty loop reads the stream to its end; without it the time would stop before the answer
    // has come in full.
    for await (const _chunk of await client.chat.completions.create({ ...request, stream: true }));
  }
  try {
    outside.on(MODEL, chat(['Hi']))
    const [long, empty, bareLong] = await timeInTurns(
      20,
      () => ask('long'),
      () => ask('empty'),
      () => askBare(messages),
    )
    const toolRounds = Array.from({ length: ROUNDS }, () => chat([{ name: 'work', args: {} }]))
    const [worked, bareRounds] = await timeInTurns(
      20,
      () => {
        // Laid out anew for each turn: ten answers that call the tool, then the one that ends the
        // turn.
        outside.on(MODEL, ...toolRounds, chat(['Done']))
        return ask('empty')
      },
      async () => {
        outside.on(MODEL, ...toolRounds, chat(['Done']))
        // Runs from 0 to 10 inclusive, which makes 11 requests, as many as there are answers: ten
        // tool calls and the final text. Each sends a single message, so the history adds next to
        // nothing.
        for (let round = 0; round <= ROUNDS; round++) await askBare(messages.slice(0, 1))
      },
    )
    const figure = `an answer in a conversation of ${MESSAGES} messages`
    return [
      { figure, measured: long!, yardstick: 'in an empty conversation', yardstickMeasured: empty! },
      {
        figure: `${figure}, sent anew`,
        measured: long!,
        yardstick: 'the bare client, sending as much',
        yardstickMeasured: bareLong!,
      },
      {
        figure: `a turn with ${ROUNDS} tool calls`,
        measured: worked!,
        yardstick: 'the bare client, asking as often',
        yardstickMeasured: bareRounds!,
      },
    ]
  } finally {
    for (const end of endings) await end()
  }
}
