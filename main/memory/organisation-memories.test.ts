/*
 * Runs `OrganisationMemories` on real files in a temporary account folder and checks what its
 * opening sets off: relocation, migration of notes and the two backfills. The tests share the
 * variables below, which are set anew before each one. A restart of the app is played by `close()`
 * followed by another access, and a switch of accounts by changing `account` in between. Migration
 * is finished when the first access returns, but the backfills run on, so their results are polled
 * for.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { EmbeddingModelMissing, type EmbedText } from './embedding/embedding-function.ts'
import { OrganisationMemories } from './organisation-memories.ts'

let folder: string
/**
 * Read through a closure at each opening, so a new value takes effect after the next `close()`.
 */
let account: string
let logged: string[]
let memories: OrganisationMemories
let embed: EmbedText
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-org-'))
  account = join(folder, 'ann')
  logged = []
  embed = async () => [1, 0]
  // Nothing is opened yet, so a test can still lay out files that the first access will find.
  memories = new OrganisationMemories({
    accounts: { getAccountTarvioRoot: () => account },
    // Wrapped so that `embed` is looked up at each call and a test can swap it while the service
    // is open.
    embedFn: (text) => embed(text),
    now: Date.now,
    log: (message) => logged.push(message),
  })
})
afterEach(() => {
  // Comes before the removal, as open database files cannot be deleted on every platform.
  memories.close()
  rmSync(folder, { recursive: true })
})

const by = { createdBy: 'test' }
/**
 * These markers lie in the account's own memory folder, not in that of an organisation.
 */
const marker = (name: string) => join(account, 'memory', name)
function write(path: string, text: string) {
  mkdirSync(dirname(join(account, path)), { recursive: true })
  writeFileSync(join(account, path), text)
}
/**
 * Gives up after 200 waits of 10 ms, about two seconds, and shows the log as the reason.
 */
async function until(isTrue: () => unknown) {
  for (let wait = 0; !isTrue(); wait++) {
    assert.ok(wait < 200, logged.join('\n'))
    await delay(10)
  }
}

test('each organisation and each account has memories of its own', () => {
  memories.memoryService.set('user', 'user', 'pet', 'a dog', by)
  memories.setActiveOrgIdHint('acme')
  assert.equal(memories.memoryService.get('user', 'user', 'pet'), null)
  assert.equal(memories.getMemoryServiceForOrg('').get('user', 'user', 'pet')?.value, 'a dog')
  // Without this the organisations already opened would go on serving ann's files. It also drops
  // the hint, so the next line reads the default organisation and not acme.
  memories.close()
  account = join(folder, 'bob')
  assert.equal(memories.memoryService.get('user', 'user', 'pet'), null)
  memories.close()
  account = join(folder, 'ann')
  assert.equal(memories.memoryService.get('user', 'user', 'pet')?.value, 'a dog')
  assert.throws(() => memories.setActiveOrgIdHint('../../bob'), /cannot name an organisation/)
  // The refused id has left the hint as it was, so both calls still lead to the default
  // organisation.
  assert.equal(memories.memoryService, memories.getMemoryServiceForOrg())
})

test('memories from before there were organisations move to the default one', () => {
  // An empty file is a valid SQLite database, so it can be opened after the move.
  write('memory/user.db', '')
  memories.getMemoryServiceForOrg()
  assert.ok(existsSync(join(account, 'orgs/default-org/memory/user.db')))
})

test("agents' notes are taken over once, and one file that cannot be opened keeps nobody else back", () => {
  const header = 'name: N\ndescription: D\ntype: project'
  write('agents/a1/memory/plan.md', `---\n${header}\n---\nSee [[memory:other]]`)
  write('agents/a1/memory/other.md', `---\n${header}\n---\n\nbody\n`)
  // Lacks description and type, so it is logged and left out while its neighbours are taken in.
  write('agents/a1/memory/half.md', '---\nname: N\n---\nbody')
  write('agents/a1/memory/MEMORY.md', '- index')
  write('agents/a2/memory/plan.md', `---\n${header}\n---\nx`)
  // A folder where the database file should be makes the opening of a2's memories fail.
  mkdirSync(join(account, 'orgs/default-org/memory/agents/a2.db'), { recursive: true })
  write('agents/board.json', '{}')
  write('agents/a3/memory/plan.md', `---\n${header}\n---\nx`)
  write('agents/a3/config.json', '{"orgId":"acme"}')

  const migrated = memories.memoryService.list('agent', 'a1')
  assert.deepEqual(migrated.map(({ key, value }) => [key, value]).sort(), [
    ['memory:other', 'body'],
    ['memory:plan', 'See [[memory:other]]'],
  ])
  assert.deepEqual(migrated[0]?.tags, ['migrated', 'project'])
  assert.deepEqual(memories.memoryService.list('agent', 'a3'), []) // of another organisation
  assert.match(
    logged.join('\n'),
    /a1\/memory\/half\.md — missing required frontmatter[\s\S]*Agent a2: failed, skipping/,
  )
  // If the notes were taken in again at the next start, this one would come back and the count
  // would be 2.
  memories.memoryService.delete('agent', 'a1', 'memory:plan')
  memories.close()
  assert.equal(memories.memoryService.list('agent', 'a1').length, 1)
})

test('the notes of agents that are newer than the account are not taken for old ones at its second start', () => {
  // This first opening finds no agents folder and therefore leaves no marker.
  memories.memoryService.set('agent', 'a1', 'remember:plan', 'x', by)
  write('agents/a1/memory/plan.md', '---\nname: N\ndescription: D\ntype: project\n---\nx')
  // The agent has no config and so belongs to the default organisation. Opening acme passes it
  // over but does write the marker.
  assert.deepEqual(memories.getMemoryServiceForOrg('acme').list('agent', 'a1'), [])
  memories.close()
  // Throws if the marker is not there. With it gone, just the memory that a1 already has keeps its
  // note from being imported.
  rmSync(marker('.migrated'))
  assert.equal(memories.memoryService.list('agent', 'a1').length, 1)
})

test('memories without an embedding get it at a later start, in every organisation', async () => {
  // Lets the first backfill finish, so that it cannot be what supplies the embeddings further
  // down.
  await until(() => memories.memoryService && existsSync(marker('.embeddings-backfilled')))
  const missing = () => Promise.reject(new EmbeddingModelMissing('fetch failed'))
  const tooSlow = () => new Promise<never>(() => {}) // the app ends before the answer
  for (const [orgId, answer] of Object.entries({ 'default-org': missing, acme: tooSlow })) {
    embed = answer
    memories.getMemoryServiceForOrg(orgId).set('user', 'user', 'pet', 'a dog', by)
  }
  // Gives the rejected embedding a turn to be dealt with before the files are closed.
  await delay(0)
  memories.close()
  // One agent file that cannot be opened must not keep the rest of acme from getting embeddings.
  mkdirSync(join(account, 'orgs/acme/memory/agents/a1.db'), { recursive: true })

  embed = async () => [1, 0]
  for (const orgId of ['default-org', 'acme']) {
    await until(() => memories.getMemoryServiceForOrg(orgId).getEmbedding('user', 'user', 'pet'))
    await until(() => !existsSync(join(account, 'orgs', orgId, 'memory/.embeddings-missing')))
  }
})

test('links of old memories are stored once, beside those that were learned', async () => {
  const { memoryService } = memories
  memoryService.set('user', 'user', 'home', '[[Old Friend]]', by)
  memoryService.set('user', 'user', 'old-friend', 'Ann', by)
  // No memory has the key `learned`, so this link is expected to keep a null `target_id`.
  memoryService.insertInferredEdge('user', 'user', 'home', 'learned', { weight: 0.6, createdByPhase: 'import-llm' })
  // Puts the file into the state of one written before links were stored.
  memoryService.getDb('user', 'user').exec("DELETE FROM edges WHERE created_by_phase = 'wikilink'")
  memories.close()
  mkdirSync(join(account, 'orgs/default-org/memory/agents/a1.db'), { recursive: true })
  rmSync(join(account, 'orgs/default-org/memory/.edges-backfilled'), { force: true })

  memories.getMemoryServiceForOrg()
  await until(() => existsSync(join(account, 'orgs/default-org/memory/.edges-backfilled')))
  const file = new DatabaseSync(join(account, 'orgs/default-org/memory/user.db'), { readOnly: true })
  // Capitals sort before small letters in SQLite's default order, so `Old Friend` precedes
  // `learned`.
  const edges = file.prepare('SELECT target_title, target_id FROM edges ORDER BY 1').all()
  file.close()
  assert.deepEqual(
    edges.map((edge) => Object.values(edge)),
    [
      ['Old Friend', 'old-friend'],
      ['learned', null],
    ],
  )
})
