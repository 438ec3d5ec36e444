import type { DatabaseSync } from 'node:sqlite'
import { DatabaseFile } from '../database-file.ts'
import { createChannelTables } from './schema.ts'

type Dependencies = {
  /** The file of the mounted account. */
  locate: () => string
  log: (message: string) => void
}

/**
 * One connection for all that stands in the file: the channels, their files and what agents do there. A second one would
 * wait for the transaction of the first, and the app with it.
 */
export function createChannelDatabase({ locate, log }: Dependencies): DatabaseFile {
  const file: DatabaseFile = new DatabaseFile({
    locate,
    createTables: createChannelTables,
    refill: () => restoreLostChannels(file.open()),
    log,
  })
  return file
}

/** Messages without their channel, and replies without what they answer, would never be shown again. */
function restoreLostChannels(db: DatabaseSync): void {
  db.exec(`
    INSERT INTO channels (id, name, created_at, created_by)
    SELECT channel_id, 'Recovered', min(created_at), 'user' FROM channel_messages
    WHERE channel_id NOT IN (SELECT id FROM channels) GROUP BY channel_id;
    INSERT OR IGNORE INTO channel_members (channel_id, agent_id, added_at, added_by)
    SELECT id, 'user', created_at, 'user' FROM channels;
    UPDATE channel_messages SET parent_message_id = NULL
    WHERE parent_message_id NOT IN (SELECT id FROM channel_messages);`)
}
