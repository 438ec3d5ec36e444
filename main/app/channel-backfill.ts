import type { ChannelSeeder } from '../channels/index.ts'
import type { Attempt } from './attempt.ts'

type Dependencies = { channelSeeder: ChannelSeeder; attempt: Attempt; log: (message: string) => void }

/** Only once the agents are loaded: with them comes the organisation chart of an account that has none yet. */
export function backfillChannels({ channelSeeder, attempt, log }: Dependencies): Promise<void> {
  return attempt('[channel-seeder] backfill failed', () => {
    const { ran, orgsSeeded, divisionsSeeded, agentsJoined } = channelSeeder.runBackfillIfNeeded()
    if (!ran) return
    log(
      `[channel-seeder] backfill complete — orgs:${orgsSeeded} divisions:${divisionsSeeded} agentsJoined:${agentsJoined}`,
    )
  })
}
