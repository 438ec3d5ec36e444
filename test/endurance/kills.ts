/**
 * Kills the app, or its browser alone, at random moments. After each start all that it had confirmed must be there, and the
 * conversations must go on.
 */
import { CleanupList, type Trial } from './trial.ts'
import { type Moment, UnluckyComputer } from './unlucky-computer.ts'

/** Each is used for a few dozen rounds, so that first starts are killed too. */
const CHANCE_OF_NEW_COMPUTER = 0.03
/** Reading all conversations takes its time, so in most rounds the latest must do. */
const READ_ALL_EVERY = 20
const LATEST = 10

export async function run(trial: Trial): Promise<string> {
  const kills: Partial<Record<Moment, number>> = {}
  let answers = 0
  const byAgents: Record<string, number> = {}
  const describe = () => `${JSON.stringify(kills)}, ${answers} answers, by agents ${JSON.stringify(byAgents)}`
  let computer = await UnluckyComputer.setUp(trial)
  trial.after(() => computer.cleanUp())
  while (trial.nextRound()) {
    if (computer.isOff && trial.random.chance(CHANCE_OF_NEW_COMPUTER)) {
      await computer.cleanUp()
      computer = await UnluckyComputer.setUp(trial)
    }
    const round = new CleanupList()
    const moment = await computer.workUntilKilled(
      round,
      trial.round % READ_ALL_EVERY === 0 ? Number.POSITIVE_INFINITY : LATEST,
    )
    await round.cleanUp()
    kills[moment] = (kills[moment] ?? 0) + 1
    answers += computer.work.takeAnswers()
    for (const [kind, count] of Object.entries(computer.work.team.takeCounts())) {
      byAgents[kind] = (byAgents[kind] ?? 0) + count
    }
    for (const fault of await computer.takeFaults()) trial.found(`${fault} (killed: ${moment})`)
    trial.progress(describe)
  }
  return describe()
}
