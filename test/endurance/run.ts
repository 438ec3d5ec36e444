/**
 * Runs a trial of endurance on the real app. `npm run endure` starts it; without a name it lists the trials. Each goes on
 * for as long as one wants, and ends with code 1 when it has found a fault.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { Trial } from './trial.ts'

/**
 * Each trial is imported only when chosen, so listing them or running one does not load the
 * others. What `run` returns is the summary for the last line.
 */
const TRIALS: Record<string, { proves: string; load: () => Promise<{ run: (trial: Trial) => Promise<string> }> }> = {
  kills: {
    proves: 'whatever moment the app or its browser is killed in, nothing that was acknowledged is lost',
    load: () => import('./kills.ts'),
  },
  accounts: {
    proves: 'of two accounts on one computer, neither ever sees anything of the other',
    load: () => import('./accounts.ts'),
  },
  phones: {
    proves: 'whatever ends in the middle, each message from a phone is answered, and none is carried out twice',
    load: () => import('./phones.ts'),
  },
  steady: {
    proves: 'whoever works for hours has an app that takes no more than after its first minutes',
    load: () => import('./steady.ts'),
  },
  'hostile-input': {
    proves: 'no page, web site or program can harm the app with what it sends',
    load: () => import('./hostile-input.ts'),
  },
  'coding-clis': {
    proves: 'the real Claude Code, Codex and Gemini CLI still do what chat tabs rely on',
    load: () => import('./coding-clis.ts'),
  },
}

const LOG_SHOWN = 5_000
const LOG_WRITTEN_WITHIN_MS = 1_000

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { minutes: { type: 'string' }, rounds: { type: 'string' }, seed: { type: 'string' } },
})
const name = positionals[0] ?? ''
const chosen = TRIALS[name]
// An unknown name shows the same list as no name, but ends with code 1.
if (!chosen) {
  console.log('npm run endure -- <trial> [--minutes <number>] [--rounds <number>] [--seed <number>]\n')
  for (const [known, { proves }] of Object.entries(TRIALS)) console.log(`  ${known.padEnd(15)}${proves}`)
  process.exit(name ? 1 : 0)
}

/**
 * Printed below even when it comes from the clock, so that the run can be started again with the
 * same chance.
 */
const seed = Number(values.seed ?? Date.now() % 1_000_000)
const rounds = Number(values.rounds ?? Number.POSITIVE_INFINITY)
/**
 * Five minutes apply only when neither limit is given. With `--rounds 20` alone, time does not end
 * the trial.
 */
const minutes = Number(values.minutes ?? (values.rounds ? Number.POSITIVE_INFINITY : 5))
console.log(`${name}, seed ${seed}`)
const trial = new Trial({ name, seed, minutes, rounds })
// Exiting here would skip the `finally` below, so the cleanup is started from the handler, and the
// process ends even if it fails. As each handler works once, a second signal of the same kind ends
// the process at once.
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => trial.cleanUp().finally(() => process.exit(1)))
const { run } = await chosen.load()
try {
  trial.tell(`${await run(trial)}, ${trial.findings} faults found`)
} catch (error) {
  // Gives the app's last output time to arrive before the end of its log is taken.
  await wait(LOG_WRITTEN_WITHIN_MS)
  const log = trial.device?.log.slice(-LOG_SHOWN)
  // A trial that breaks off counts as a finding, so the exit code is 1 here too. There is no log
  // if it failed before it set its device.
  trial.found('that the trial cannot go on', `${error instanceof Error ? error.stack : error}\n${log}`)
} finally {
  await trial.cleanUp()
}
// Called explicitly, since anything still open would keep Node running.
process.exit(trial.findings === 0 ? 0 : 1)
