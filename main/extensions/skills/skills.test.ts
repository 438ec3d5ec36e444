import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { json, startOutside } from '../../../test/fakes/outside.ts'
import type { SkillStatus } from '../../../window-bridge/skills.ts'
import { LocalPrograms } from '../../programs/local-programs.ts'
import type { PinnedSkill } from './pinned-skills.ts'
import { parseSkillText } from './skill-file.ts'
import { SkillManager } from './skill-manager.ts'
import { SkillProvisioning } from './skill-provisioning.ts'

let home = ''
const logged: string[] = []
const log = (line: string) => void logged.push(line)
beforeEach(() => {
  rmSync(home, { recursive: true, force: true })
  home = mkdtempSync(join(tmpdir(), 'tarvio-skills-'))
  // Emptied rather than replaced, because `log` holds on to this very array.
  logged.length = 0
})
after(() => rmSync(home, { recursive: true, force: true }))

function write(path: string, text = '') {
  mkdirSync(dirname(join(home, path)), { recursive: true })
  writeFileSync(join(home, path), text)
}

/**
 * Each row holds a text, the header expected from it and the content behind it. Numbers stay text,
 * a --- that comes after other text starts no header, and a blank line within a folded value
 * leaves two spaces, as in 'one  two'.
 */
const headers: [text: string, frontmatter: object, content: string][] = [
  ['above\n---\nname: a\n---\n\nDo it\n---\nthen rest', { name: 'a' }, 'Do it\n---\nthen rest'],
  ['Only\n---\none line', {}, 'Only\n---\none line'],
  ['---\nd: >\n  one\n  two\n three: 3\n---\n', { d: 'one two', three: '3' }, ''],
  ['---\nd: |-\n  one\n\n  two\nn: x\n---\nGo', { d: 'one  two', n: 'x' }, 'Go'],
  ['---\nd: > Short text\nhomepage: a:b\n: c\n- list\n---\n', { d: 'Short text', homepage: 'a:b' }, ''],
  ['---\nname: "quoted"\nmetadata:\n  version: 2\n---\n', { name: '"quoted"', metadata: '', version: '2' }, ''],
  [
    '---\nd: Use it when\n  somebody asks: then go\n  on\ntools:\n  - a\n---\n',
    { d: 'Use it when somebody asks: then go on', tools: '' },
    '',
  ],
  ['---\nd:\n  Use it\n  n: x\n---\n', { d: 'Use it', n: 'x' }, ''],
  ['\uFEFF---\r\nd: >\r\n  one\r\n\r\n  two\r\nname: w\r\n---\r\nGo\r\non', { d: 'one  two', name: 'w' }, 'Go\non'],
]
test('the header of a skill is read as the coding CLIs write it', () => {
  for (const [text, frontmatter, content] of headers) {
    const read = parseSkillText(text)
    // Strict comparison looks at prototypes too, so the header is spread into a plain object
    // first. The text serves as the message, to show which row failed.
    assert.deepEqual([{ ...read.frontmatter }, read.content], [frontmatter, content], text)
  }
})

test('what one coding CLI has, the others get; what they have stays as it is', async (t) => {
  write('.claude/skills/audit/SKILL.md', '---\nname: audit\ndescription: Looks\n---\nRead $' + '{CLAUDE_SKILL_DIR}/a')
  write('.codex/skills/audit/SKILL.md', 'Another one')
  write('.gemini/skills/blog post/SKILL.md', '---\nname: blog\n---\nWrite')
  write('.gemini/skills/blog post/scripts/run.py', 'run()')
  write('.gemini/skills/blog post/.claude-plugin/plugin.json', '{}')
  write('secret', 'key')
  symlinkSync(join(home, 'secret'), join(home, '.gemini/skills/blog post/link'))
  // A link to nowhere still takes the name: audit is not copied to this CLI, which is therefore
  // missing from its sources below.
  symlinkSync('/unplugged/audit', join(home, '.gemini/skills/audit'))
  // A leftover of an interrupted copy. It must neither be listed as a skill nor still be there
  // after the start.
  write('.codex/skills/.tmp-audit-0123abcd/SKILL.md', 'Cut off by a crash')
  const skills = new SkillManager({ homeFolder: home, log })
  t.after(() => skills.shutdown())
  await skills.initialize()

  assert.partialDeepStrictEqual(skills.getAll(), [
    { name: 'audit', source: 'claude', sources: ['claude', 'codex'] },
    { name: 'blog', source: 'claude', sources: ['claude', 'codex', 'gemini'] },
  ])
  // The copy lacks the plugin folder of the original.
  assert.deepEqual(readdirSync(join(home, '.claude/skills/blog post')).sort(), ['SKILL.md', 'link', 'scripts'])
  assert.equal(readFileSync(join(home, '.codex/skills/audit/SKILL.md'), 'utf8'), 'Another one')
  assert.deepEqual(readdirSync(join(home, '.codex/skills')).sort(), ['audit', 'blog post'])
  // In a replacement text, $& would stand for the match. The arguments must arrive letter by
  // letter.
  assert.equal(skills.invoke('audit', 'the $& garden'), `Read ${home}/.claude/skills/audit/a\nthe $& garden`)
  assert.equal(skills.invoke('audit', '  '), `Read ${home}/.claude/skills/audit/a`)
  // Every plain object inherits a member of this name, so a careless lookup would find a skill
  // that doesn't exist.
  assert.equal(skills.invoke('constructor'), null)
  assert.equal(skills.buildManifest({ includePaths: false }), '- audit: Looks\n- blog: ')
  assert.deepEqual(await skills.syncAll(), { copied: 0, skipped: 6, failed: 0 })

  // Written after the start, and nothing is called to copy it: the manager has to notice by
  // itself, including the file that follows SKILL.md.
  write('.claude/skills/new/SKILL.md', '---\nname: "new"\n---\nNew')
  write('.claude/skills/new/late.txt', 'Late')
  // Looks again every 20 ms and sets no limit of its own, so a copy that never comes shows as a
  // test that hangs.
  while (!existsSync(join(home, '.gemini/skills/new/late.txt'))) await new Promise((resolve) => setTimeout(resolve, 20))
  assert.equal(skills.invoke('new'), `The files of this skill are in ${home}/.claude/skills/new.\n\nNew`)
})

test('a folder or file that can’t be read doesn’t take the skills of the others away', async () => {
  write('.claude/skills/audit/SKILL.md', 'Read')
  // 2,000,000 characters. The skill stays in the list, but with empty content.
  write('.claude/skills/giant/SKILL.md', 'Read'.repeat(500_000))
  // A file where the folder belongs, which drops this CLI from the sources without an error.
  write('.codex/skills', 'no folder')
  const skills = new SkillManager({ homeFolder: home, log })
  await skills.initialize()
  const sources = ['claude', 'gemini']
  assert.partialDeepStrictEqual(skills.getAll(), [
    { name: 'audit', sources },
    { name: 'giant', sources, content: '' },
  ])
  skills.shutdown()
})

const PINNED: PinnedSkill = {
  name: 'maker',
  source: { type: 'github', repo: 'a/b', path: 'skills/maker', commitSha: 'c1' },
  version: '2',
  requiredFiles: ['SKILL.md', 'scripts/run.py'],
}

test('a pinned skill is installed, repaired and updated, unless it is the user’s own', async (t) => {
  const outside = await startOutside()
  t.after(() => outside.stop())
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  t.after(() => delete process.env.TARVIO_OUTSIDE_BASE)
  write('repo/b-c1/skills/maker/SKILL.md', 'Make')
  write('repo/b-c1/skills/maker/scripts/run.py', 'run()')
  // Lies outside the pinned path, so it must not turn up in the installed folder.
  write('repo/b-c1/other/file', 'no')
  const archive = execFileSync('tar', ['-cz', '-C', join(home, 'repo'), 'b-c1'])
  outside.on('GET api.github.com/repos/a/b/tarball/c1', (_call, response) => void response.end(archive))
  const programs = new LocalPrograms({ homeFolder: home, environment: process.env, log })
  // Each call makes a new object, as a new start of the app would, so only the disk carries over.
  // The states come back as one text, such as 'pending, skipped up-to-date'.
  const provision = async () => {
    const states: string[] = []
    const report = ({ state, reason, error }: SkillStatus) =>
      states.push([state, reason, error].filter(Boolean).join(' '))
    const dependencies = { homeFolder: home, appFolder: home, programs, now: Date.now, log }
    await new SkillProvisioning(dependencies, [PINNED]).provisionSkills(report)
    return states.join(', ')
  }
  const folder = join(home, '.claude/skills/maker')
  const installed = 'pending, downloading, validating, installed'
  assert.equal(await provision(), installed)
  assert.deepEqual(readdirSync(folder).sort(), ['.tarvio-version', 'SKILL.md', 'scripts'])
  assert.equal(await provision(), 'pending, skipped up-to-date')
  // The marker still has the right version. Only the check of the required files can bring about
  // the repair.
  rmSync(join(folder, 'scripts/run.py'))
  assert.equal(await provision(), installed)

  outside.on('GET api.github.com/repos/a/b/tarball/c1', json({ message: 'Not Found' }, 404))
  rmSync(join(folder, 'scripts/run.py'))
  assert.match(await provision(), /^pending, downloading, failed curl: .*404/)
  // The failed repair has left no temporary folder behind, and the damaged skill is still in
  // place.
  assert.deepEqual(readdirSync(join(home, '.claude/skills')), ['maker'])
  // Not JSON, so the marker is unreadable. The folder now counts as the user's, and the missing
  // script is no longer a reason to repair it.
  writeFileSync(join(folder, '.tarvio-version'), 'none')
  assert.equal(await provision(), 'pending, skipped user-managed')
})
