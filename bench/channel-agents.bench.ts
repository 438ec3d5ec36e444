/*
 * Times a message from the moment it is said in an office of 100 agents, against only storing a
 * message in the same channel. Every agent's judgement is IGNORE, so the figure is about handing
 * the message round and not about answers.
 */
import { IGNORE, openOffice } from '../main/channels/office-fixture.ts'
import { type Figure, timeInTurns } from './figure.ts'

const AGENTS = 100
const ROUNDS = 30

export async function measure(): Promise<Figure[]> {
  const names = Array.from({ length: AGENTS }, (_, index) => `Agent${index} Smith`)
  const { channel, channelStore, say } = openOffice({ names, judge: () => IGNORE })
  // Both functions draw from this one counter, so no two messages have the same text.
  let count = 0
  const [dispatched, stored] = await timeInTurns(
    ROUNDS,
    () => say(`What do you think of draft ${count++}?`),
    () =>
      channelStore.postMessage({
        channelId: channel.id,
        authorKind: 'user',
        authorId: 'user',
        body: `What do you think of draft ${count++}?`,
      }),
  )
  return [
    {
      figure: `a message that ${AGENTS} agents hear, until it is shown`,
      measured: dispatched!,
      yardstick: 'storing it',
      yardstickMeasured: stored!,
    },
  ]
}
