/** The stores of one account in a folder of its own, for tests. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { reportRules } from '../agents/report-rules.ts'
import { createChannelDatabase } from './channel-database.ts'
import { ChannelStore } from './channel-store.ts'
import { DeliberationStore } from './deliberation-store.ts'
import { ChannelFolders } from './files/channel-folders.ts'

/**
 * Each call makes a folder, a database and stores of its own, so tests do not see each other's
 * data. Both stores share one database file and one clock.
 */
export function createChannelStores(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-channels-'))
  // Time stands still until a test sets `clock.time`. `now` reads it at each call, so a change
  // reaches the stores at once.
  const clock = { time: 1_000 }
  const now = () => clock.time
  const log = () => {}
  const file = createChannelDatabase({ locate: () => join(folder, 'tarvio-channels.db'), log })
  // Closes the database before the folder goes, since some systems refuse to delete a file that is
  // still open.
  t.after(() => {
    file.close()
    rmSync(folder, { recursive: true })
  })
  const channelFolders = new ChannelFolders({ locateRoot: () => join(folder, 'channel-files'), log })
  /** `<agent> <change>` */
  const memberships: string[] = []
  const channelStore = new ChannelStore({
    file,
    onMembershipChanged: (agentId, _channelId, change) => memberships.push(`${agentId} ${change}`),
    onChannelCreated: () => {},
    onChannelUpdated: () => {},
    // As in the app, a channel takes its folder of files along; `void` drops the result, so nobody
    // waits for it here.
    onChannelDeleted: (channelId) => void channelFolders.removeFolder(channelId),
    getPublicRules: (_agentId, userTexts) => reportRules(undefined, ...userTexts),
    now,
  })
  const deliberationStore = new DeliberationStore({ file, now })
  return { folder, file, clock, now, channelFolders, memberships, channelStore, deliberationStore }
}
