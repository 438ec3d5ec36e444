/*
 * Creates the SQLite tables and indexes for channels and what belongs to them: members, messages,
 * reactions, deliberations and files, and also the tasks of agents. The steps build on each other:
 * first the sync mode, then the base tables, then the columns that older files lack, and last the
 * indexes over those columns. Each step can be repeated on a file that already has everything, and
 * rows are left as they are.
 */
import type { DatabaseSync } from 'node:sqlite'

/**
 * `IF NOT EXISTS` leaves a table that is already there untouched, so a column added to this text
 * reaches new files only; older ones need an `ALTER TABLE` as in `addOrganisationChart`. Deleting
 * a channel cascades to all that refers to it, as long as the connection enforces foreign keys. A
 * deliberation goes with its root message, but only loses the link to a deleted conclusion. SQLite
 * holds nulls to be distinct in a unique index, so without the `COALESCE` two files of the same
 * name could lie at the top of one channel.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS channels (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    topic TEXT,
    icon TEXT,
    created_at INTEGER NOT NULL,
    created_by TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS channel_members (
    channel_id TEXT NOT NULL REFERENCES channels(id) ON DELETE CASCADE,
    agent_id TEXT NOT NULL,
    added_at INTEGER NOT NULL,
    added_by TEXT NOT NULL,
    PRIMARY KEY (channel_id, agent_id)
  );
  CREATE INDEX IF NOT EXISTS idx_channel_members_agent ON channel_members(agent_id);

  CREATE TABLE IF NOT EXISTS channel_messages (
    id TEXT PRIMARY KEY,
    channel_id TEXT NOT NULL REFERENCES channels(id) ON DELETE CASCADE,
    author_kind TEXT NOT NULL CHECK (author_kind IN ('user', 'agent')),
    author_id TEXT NOT NULL,
    body TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    parent_message_id TEXT REFERENCES channel_messages(id) ON DELETE CASCADE,
    edited_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_channel_messages_channel_created ON channel_messages(channel_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_channel_messages_parent ON channel_messages(parent_message_id);

  CREATE TABLE IF NOT EXISTS channel_reactions (
    id TEXT PRIMARY KEY,
    message_id TEXT NOT NULL REFERENCES channel_messages(id) ON DELETE CASCADE,
    author_kind TEXT NOT NULL CHECK (author_kind IN ('user', 'agent')),
    author_id TEXT NOT NULL,
    emoji TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    UNIQUE (message_id, author_id, emoji)
  );
  CREATE INDEX IF NOT EXISTS idx_channel_reactions_message ON channel_reactions(message_id);

  CREATE TABLE IF NOT EXISTS channel_deliberation_sessions (
    id TEXT PRIMARY KEY,
    channel_id TEXT NOT NULL REFERENCES channels(id) ON DELETE CASCADE,
    root_message_id TEXT NOT NULL REFERENCES channel_messages(id) ON DELETE CASCADE,
    goal TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('active', 'paused', 'concluding', 'concluded', 'closed', 'expired')),
    round INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    conclusion_message_id TEXT REFERENCES channel_messages(id) ON DELETE SET NULL,
    consensus_state_json TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_channel_deliberations_channel_status
    ON channel_deliberation_sessions(channel_id, status, updated_at);

  CREATE TABLE IF NOT EXISTS channel_deliberation_turns (
    id TEXT PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES channel_deliberation_sessions(id) ON DELETE CASCADE,
    agent_id TEXT NOT NULL,
    message_id TEXT REFERENCES channel_messages(id) ON DELETE SET NULL,
    kind TEXT NOT NULL
      CHECK (kind IN ('seed', 'stance', 'evidence', 'challenge', 'reply', 'vote', 'conclusion', 'status')),
    position TEXT CHECK (position IS NULL OR position IN ('open', 'support', 'stand_aside', 'block')),
    blocking_issue TEXT,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_channel_deliberation_turns_session
    ON channel_deliberation_turns(session_id, created_at);

  CREATE TABLE IF NOT EXISTS channel_files (
    id TEXT PRIMARY KEY,
    channel_id TEXT NOT NULL REFERENCES channels(id) ON DELETE CASCADE,
    parent_file_id TEXT REFERENCES channel_files(id) ON DELETE CASCADE,
    mode TEXT NOT NULL CHECK (mode IN ('uploaded', 'linked-file', 'linked-folder')),
    name TEXT NOT NULL,
    ext TEXT,
    size INTEGER NOT NULL DEFAULT 0,
    modified_at INTEGER NOT NULL,
    blob_path TEXT,
    link_path TEXT,
    created_at INTEGER NOT NULL,
    created_by TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_channel_files_channel ON channel_files(channel_id);
  CREATE INDEX IF NOT EXISTS idx_channel_files_channel_parent ON channel_files(channel_id, parent_file_id);
  CREATE UNIQUE INDEX IF NOT EXISTS idx_channel_files_unique_name
    ON channel_files(channel_id, COALESCE(parent_file_id, ''), name);

  -- A task outlives its channel.
  CREATE TABLE IF NOT EXISTS agent_active_tasks (
    id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    channel_id TEXT NOT NULL,
    description TEXT NOT NULL,
    claim_message TEXT,
    started_at INTEGER NOT NULL,
    last_activity_at INTEGER NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('active', 'completed')),
    checkin_interval_sec INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_agent_active_tasks_agent_status ON agent_active_tasks(agent_id, status);
  CREATE INDEX IF NOT EXISTS idx_agent_active_tasks_agent_channel_status
    ON agent_active_tasks(agent_id, channel_id, status);
  CREATE INDEX IF NOT EXISTS idx_agent_active_tasks_last_activity
    ON agent_active_tasks(agent_id, status, last_activity_at);

  -- When agents wrote last, without a look at all that the user has written since.
  CREATE INDEX IF NOT EXISTS idx_channel_messages_agent_created
    ON channel_messages(channel_id, created_at) WHERE author_kind <> 'user';
  -- For each message that is deleted, the database looks up what refers to it.
  CREATE INDEX IF NOT EXISTS idx_channel_deliberations_root ON channel_deliberation_sessions(root_message_id);
  CREATE INDEX IF NOT EXISTS idx_channel_deliberations_conclusion
    ON channel_deliberation_sessions(conclusion_message_id);
  CREATE INDEX IF NOT EXISTS idx_channel_deliberation_turns_message ON channel_deliberation_turns(message_id);`

/** Brings the file to its present form, whichever version of the app has written it. */
export function createChannelTables(db: DatabaseSync): void {
  // SQLite keeps this setting for the connection and not in the file, so it has to be set each
  // time the file is opened. It cannot be changed inside a transaction, so this function must not
  // be called within one.
  db.exec('PRAGMA synchronous = FULL') // nobody sends a message again that a power cut has taken
  // Runs the statements one after the other without a transaction around them. If one fails, the
  // earlier ones stay, and the next run passes over them.
  db.exec(SCHEMA)
  // Has to follow the base script, since it alters `channels`, which a new file does not have
  // before.
  addOrganisationChart(db)
}

/** The channels of the organisation chart came later. */
function addOrganisationChart(db: DatabaseSync): void {
  const columns = db.prepare('SELECT name FROM pragma_table_info(?)').all('channels')
  for (const name of ['org_id', 'division_id', 'seed_kind']) {
    // SQLite has no `IF NOT EXISTS` for columns, and adding one twice is an error. Each column is
    // looked up by itself, so a file that got `org_id` but not `seed_kind` receives just what it
    // lacks. Rows from before hold null in the new columns. A column name cannot be bound as a
    // value, hence the fixed list put into the text.
    if (!columns.some((column) => column['name'] === name)) db.exec(`ALTER TABLE channels ADD COLUMN ${name} TEXT`)
  }
  // Kept out of the base script because in an older file these columns exist only after the loop
  // above. The two partial indexes allow one main channel for each organisation and one channel
  // for each division: a second `main` row for `acme` is rejected. Channels with another or no
  // `seed_kind` fall outside them, so an organisation can have as many of those as it likes.
  db.exec(`
    CREATE UNIQUE INDEX IF NOT EXISTS idx_channels_main_per_org ON channels(org_id) WHERE seed_kind = 'main';
    CREATE UNIQUE INDEX IF NOT EXISTS idx_channels_division ON channels(division_id) WHERE seed_kind = 'division';
    CREATE INDEX IF NOT EXISTS idx_channels_org ON channels(org_id);`)
}
