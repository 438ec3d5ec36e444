/*
 * Checks how skill texts are read and written, how ages are worded, and how the skills store
 * behaves when it saves, renames, opens and uploads. The store tests run createAgentSkills against
 * a bridge kept in memory, so they can look at both the store's state and the "files" that remain.
 * Each calls openSkills for a store of its own, so no test depends on another.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AgentSkillRecord, ListedSkillChange } from '../../../window-bridge/agent-skills.ts'
import { createAgentSkills } from './agent-skills.ts'
import { changedAgo, evolvedAgo } from './change-ages.ts'
import { buildSkillMarkdown, editableFields, parseUploadedSkill, titleOfChange } from './skill-markdown.ts'

/**
 * The first three have a header. "Deploy: build" is split at its first colon only, ">-" sends the
 * header to the YAML parser, and a second header below the first is dropped while an unpaired
 * quote stays. The others have none: a Latin heading becomes a hyphenated name, Cyrillic keeps its
 * letters and space, an emoji alone leaves the name empty, and the text stays whole as the body.
 */
const files = [
  {
    text: '---\nname: "deploy"\ndescription: Deploy: build \r\nversion: 2\n---\n\nBuild it.',
    reads: { name: 'deploy', description: 'Deploy: build', body: '\nBuild it.' },
  },
  {
    text: '---\r\nname: deploy\r\ndescription: >-\r\n  Builds and\r\n  tests.\r\n---\r\nBuild it.',
    reads: { name: 'deploy', description: 'Builds and tests.', body: 'Build it.' },
  },
  {
    text: `---\nname: 'half\n---\n---\nname: other\n---\nText`,
    reads: { name: "'half", description: '', body: 'Text' },
  },
  {
    text: '## Gmail triage rules\n\nSort them.\n# Later',
    reads: {
      name: 'gmail-triage-rules',
      description: 'Sort them.',
      body: '## Gmail triage rules\n\nSort them.\n# Later',
    },
  },
  { text: '# Правила почты\nДа.', reads: { name: 'правила почты', description: 'Да.', body: '# Правила почты\nДа.' } },
  { text: '# 🎉\nYes.', reads: { name: '', description: 'Yes.', body: '# 🎉\nYes.' } },
  { text: '# Only\n## headings', reads: { name: 'only', description: '', body: '# Only\n## headings' } },
]

test('an uploaded file says what the skill is called and when it applies', () => {
  for (const { text, reads } of files) assert.deepEqual(parseUploadedSkill(text), reads)
  // Line breaks, U+2028 among them, must become spaces, or the description would end early when
  // the header is read back.
  const written = buildSkillMarkdown({ name: ' a ', description: 'One\n\ntwo:\u2028three ', body: '\nDo it.\n' })
  assert.equal(written, '---\nname: a\ndescription: One two: three\n---\n\nDo it.\n')
})

/**
 * The cast lets a test leave out record fields that it does not need.
 */
const stored = (fields: Partial<AgentSkillRecord>) =>
  ({ name: 'report', description: 'Weekly', body: 'Write.', content: 'Write.', ...fields }) as AgentSkillRecord

test('a skill without a procedure opens with all that stands in its file', () => {
  const content = '---\ndescription: Weekly\n---\n'
  // The header is followed by nothing, so the body falls back to the whole content, header
  // included.
  assert.equal(editableFields(stored({ body: '', content })).body, content)
  // Only the blank line at the top goes; the indentation of the first written line stays.
  assert.equal(editableFields(stored({ body: '\n  Write.\n' })).body, '  Write.\n')
  // The heading is skipped, and the 201 characters are cut to 197 plus "...", which makes 200.
  assert.equal(editableFields(stored({ description: '', content: `# A\n${'x'.repeat(201)}` })).description.length, 200)
})

test('ages of changes are whole units', () => {
  // With now fixed at 0, an age is passed as a negative time. Three seconds part the two
  // functions, since only changedAgo has the five-second threshold; 800 days make floor(800 / 360)
  // = 2 years; the last age lies in the future.
  const ages = [3_000, 42_000, 3_600_000, 45 * 86_400_000, 800 * 86_400_000, -5_000]
  assert.deepEqual(
    ages.map((age) => [changedAgo(-age, 0), evolvedAgo(-age, 0)].join()),
    ['just now,3s ago', '42s ago,42s ago', '1h ago,1h ago', '1mo ago,1mo ago', '2y ago,2y ago', 'just now,just now'],
  )
  assert.equal(evolvedAgo(null), 'recently')
})

/** A store that names its files as the real one does, and asks before it replaces what the agent has improved. */
function openSkills(...first: AgentSkillRecord[]) {
  const skills = new Map(first.map((skill) => [skill.name, skill]))
  const errors: string[] = []
  const calls: unknown[][] = []
  const useSkills = createAgentSkills({
    tellError: (text) => errors.push(text),
    bridge: {
      listAgentSkills: async () => [...skills.values()],
      // Fails each time, so that the upload test reaches the store's error message.
      addAgentSkill: async () => Promise.reject(new Error('disk full')),
      removeAgentSkill: async (_agentId, name) => skills.delete(name),
      listSkillEvolutionChanges: async () => [],
      rollbackEvolvedSkill: async () => ({ ok: false, error: 'history_version_not_found' }),
      listSkills: async () => [],
      invokeSkill: async () => null,
      guardedSkillWrite: async (...call) => {
        // Recorded before the answer is chosen, so refused writes count too.
        calls.push(call)
        const [, name, content, , token] = call
        // Stands in for file naming: "Weekly Report" becomes "weekly-report", and "日报" gets a stem
        // ending in six hex digits, the pattern that titleOf looks for.
        const stem = name === '日报' ? 'skill-5e1f0a' : name.toLowerCase().replaceAll(' ', '-')
        // Only an evolved skill under the same stem is refused, and only without the token from
        // the refusal.
        if (skills.get(stem)?.origin === 'evolved' && token !== 'yes') {
          const answer = {
            evolvedAt: 5,
            existingVersion: '3',
            confirmationToken: 'yes',
            existingOrigin: 'evolved',
          } as const
          return { ok: false, needsConfirmation: true, ...answer }
        }
        // The new record has no origin, so a skill once overwritten no longer counts as evolved.
        const skill = stored({ name: stem, content })
        skills.set(stem, skill)
        return { ok: true, skill }
      },
    },
  })
  const save = (name: string) => useSkills.getState().saveSkillFromModal({ name, description: 'Weekly', body: 'New' })
  const edit = (name: string) => useSkills.getState().openEditSkillModal({ id: 'a', name: 'Ann' }, name)
  return { store: useSkills, skills, save, edit, calls, errors }
}

test('a skill that gets another name leaves none behind, and none goes that was only written differently', async () => {
  const { store, skills, save, edit } = openSkills(stored({ name: 'weekly-report' }))
  await edit('weekly-report')
  // Both names lead to the same stem. Comparing the typed name with the old one would look like a
  // rename and remove the file just written.
  await save('Weekly Report')
  assert.deepEqual([...skills.keys()], ['weekly-report'])
  await edit('weekly-report')
  // This stem is new, so the old skill has to be removed after the save.
  await save('monthly')
  assert.deepEqual([[...skills.keys()], store.getState().dialog], [['monthly'], null])
})

test('a skill keeps a name that no file can have', async () => {
  const { store, skills, save, edit } = openSkills()
  store.getState().openWriteSkillModal({ id: 'a', name: 'Ann' })
  await save('日报')
  // Opened by its stored name, the skill still shows "日报", because titleOf reads that from the
  // header in the content.
  await edit('skill-5e1f0a')
  assert.partialDeepStrictEqual(store.getState().dialog, { fields: { name: '日报' } })
  await save('日报')
  assert.deepEqual([...skills.keys()], ['skill-5e1f0a'])
  // Here both fields hold the stored name, so titleOfChange has to look up the skill to find the
  // written title.
  const change = { skill: 'skill-5e1f0a', storedName: 'skill-5e1f0a' } as ListedSkillChange // by the agent
  assert.equal(titleOfChange(change, [...skills.values()]), '日报')
})

test('a skill that opens late takes nobody away from what they write by then', async () => {
  const { store, edit } = openSkills(stored({}))
  // Deliberately not awaited: the new dialog opens while the skill is still loading, and the late
  // answer must not replace it. The empty name shows that it did not.
  const late = edit('report')
  store.getState().openWriteSkillModal({ id: 'a', name: 'Ann' })
  await late
  assert.partialDeepStrictEqual(store.getState().dialog, { fields: { name: '' } })
})

test('the user edits what the agent has made of a skill since the list was loaded', async () => {
  const { store, skills, edit } = openSkills(stored({}))
  await store.getState().loadAgentSkills('a')
  // Changes the skill behind the store's loaded list, so the edit passes only if it reads the
  // skill again.
  skills.set('report', stored({ body: 'Write better.' }))
  await edit('report')
  assert.partialDeepStrictEqual(store.getState().dialog, { fields: { body: 'Write better.' } })
})

test('what the agent has improved is replaced only after a word of the user', async () => {
  const { store, skills, save, edit, calls } = openSkills(stored({ origin: 'evolved' }))
  await edit('report')
  await save('report')
  assert.partialDeepStrictEqual(store.getState().evolvedClobber, { skillName: 'report', existingVersion: '3' })
  // Declining closes nothing else: the write dialog stays, with the user's text still to be saved.
  store.getState().keepEvolved()
  assert.equal(store.getState().dialog?.kind, 'write')
  // "other" is free, but the rename would remove the evolved "report". The store therefore asks
  // before it writes, and calls still holds only the first attempt.
  await save('other')
  assert.equal(calls.length, 1)
  // Now the held-back rename goes through, the old skill is removed, and both dialogs close.
  await store.getState().takeUpstream()
  assert.deepEqual([...skills.keys()], ['other'])
  assert.deepEqual([store.getState().dialog, store.getState().evolvedClobber], [null, null])
})

test('a dialog says what is missing or has failed, and stays', async () => {
  const { store, save } = openSkills()
  const { openWriteSkillModal, openUploadSkillModal, handleSkillFileUpload } = store.getState()
  const told = () => store.getState().dialogError
  openWriteSkillModal({ id: 'a', name: 'Ann' })
  await save(' ')
  assert.equal(told(), 'Skill name is required')
  openUploadSkillModal({ id: 'a', name: 'Ann' })
  // "a.MD" passes the extension check despite its capitals and fails later, as "# A" has a heading
  // but no line of text to serve as description.
  const uploads = {
    'a.zip': /Only .md/,
    'a.MD': /must contain a `description:`/,
  }
  for (const [name, error] of Object.entries(uploads)) {
    await handleSkillFileUpload(new File(['# A'], name))
    assert.match(told()!, error)
  }
  // "Text" gives a description but no name, and still gets as far as the bridge, whose rejection
  // ends up in the message.
  await handleSkillFileUpload(new File(['Text'], 'a.md'))
  assert.equal(told(), 'Failed to upload skill: disk full')
  assert.equal(store.getState().dialog?.kind, 'upload')
})
