/*
 * Takes three notes of one agent through a corrected file, a deleted file and a changed memory,
 * then deletes the whole folder. After the edits, it checks what the agent would still be told.
 * EditedNotes watches nothing itself, so the test reports each change to it by hand.
 */
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { createTestAgent } from '../../memory/agents/agent-fixture.ts'
import { FileMemory } from '../../memory/index.ts'
import { mirrorKeys } from '../note-mirrors.ts'
import { EditedNotes } from './edited-notes.ts'

test('what the user corrects or deletes among the notes of an agent is told to it no more', (t) => {
  const { agentDir, service, memorySync, now } = createTestAgent(t)
  const dir = join(agentDir, 'memory')
  const notes = new FileMemory({ dir, memorySync, now })
  const editedNotes = new EditedNotes({
    agentManager: { getAgentConfig: () => ({ id: 'ann-1' }) as never },
    organisationMemories: { getMemoryServiceForOrg: () => service },
    // EditedNotes joins this folder, the agent's id and `memory`, which must give the same `dir`
    // that `notes` uses.
    locateAgentsFolder: () => dirname(agentDir),
    memorySync,
    now,
  })
  const change = (path: string) => editedNotes.followFile('ann-1', path)
  // The titles in the list of notes, null when there are none, and the number of mirrors.
  const told = () => [notes.buildContextBlock().match(/(?<=^- \[).*(?=\])/gm), service.list('agent', 'ann-1').length]
  const [bob, sue, tim] = ['Bob is a thief', 'Sue is a thief', 'Tim is a thief'].map((text) => {
    const filename = notes.remember(text)
    service.set('agent', 'ann-1', mirrorKeys(filename)[0], text, { createdBy: 'ann-1' })
    return filename
  })
  writeFileSync(join(dir, bob!), '---\nname: Bob is kind\ndescription: a\ntype: user\n---\n\nBob is kind')
  change(`memory/${bob}`)
  rmSync(join(dir, sue!))
  change(`memory\\${sue}`)
  editedNotes.followMemory(service.set('agent', 'ann-1', mirrorKeys(tim!)[0], 'Tim is tall', { createdBy: 'page' }))
  // Editing a file drops its mirror as well, so only Tim's is left.
  assert.deepEqual(told(), [['Bob is kind', 'Tim is tall'], 1])
  assert.equal(notes.readMemoryFile(tim!)?.content, 'Tim is tall')
  rmSync(dir, { recursive: true })
  // A path without a filename stands for all notes, so the last mirror goes too.
  change('memory')
  assert.deepEqual(told(), [null, 0])
})
