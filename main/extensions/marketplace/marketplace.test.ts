/*
 * Runs the marketplace, the installs and the likes on real files in a temporary home folder, with
 * a scripted server for the network and fake programs for git and claude. `openMarketplace` builds
 * this world anew for each test, and the test then scripts what the outside answers. The server's
 * address sits in the environment of the whole process, so the tests must run one after another.
 * Within a test the order counts as well, since later steps build on the files and the scripted
 * programs of earlier ones.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { FakePrograms } from '../../../test/fakes/local-programs.ts'
import { json, startOutside } from '../../../test/fakes/outside.ts'
import type { MarketplaceItem, PluginInstallRequest } from '../../../window-bridge/marketplace.ts'
import { SkillManager } from '../skills/skill-manager.ts'
import { GitHubFiles } from './github-files.ts'
import { Likes } from './likes.ts'
import { MarketplaceInstalls } from './marketplace-installs.ts'
import { SkillMarketplace } from './skill-marketplace.ts'

const log = () => {}
const RAW = 'GET raw.githubusercontent.com'
const API = 'GET api.github.com'
/**
 * The second test takes these apart by position, so their order matters.
 */
const OFFICIAL = ['skills', 'knowledge-work-plugins', 'financial-services-plugins'].map((name) => `anthropics/${name}`)

/** GitHub answers only what the test scripts; everything else is an error there. */
async function openMarketplace(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'tarvio-marketplace-'))
  const outside = await startOutside()
  // Set before anything is fetched, and removed afterwards so that no later test calls a server
  // that has stopped.
  process.env.TARVIO_OUTSIDE_BASE = outside.base
  t.after(() => {
    outside.stop()
    delete process.env.TARVIO_OUTSIDE_BASE
    rmSync(home, { recursive: true })
  })
  const programs = new FakePrograms(home)
  // The installs get this object itself, not the function in it, which lets a test change the
  // account's folder while an install is under way.
  const accounts = { getAccountTarvioPath: (...path: string[]) => join(home, 'account', ...path) }
  const device = { homeFolder: home, now: Date.now, log }
  const files = new GitHubFiles(fetch)
  // Calling this again plays a restart of the app: the marketplace and the installs are new, while
  // the home folder stays, along with the one `GitHubFiles`.
  const start = () => {
    const marketplace = new SkillMarketplace({ ...device, files })
    return { marketplace, installs: new MarketplaceInstalls({ ...device, accounts, marketplace, files, programs }) }
  }
  const write = (path: string, text = '') => {
    mkdirSync(dirname(join(home, path)), { recursive: true })
    writeFileSync(join(home, path), text)
  }
  return { home, outside, programs, accounts, device, start, write, ...start() }
}

/**
 * The item's `installName` becomes `pluginName`. The bundled text is not part of the request, so
 * for a built-in skill the installs have to get it elsewhere.
 */
function installRequest(item: MarketplaceItem): PluginInstallRequest {
  const { repo, installName: pluginName, marketplace, sourcePath, isSkillMd, installType, repoUrl } = item
  return { repo, pluginName, marketplace, sourcePath, isSkillMd, installType, repoUrl }
}

test('without a network the built-in skills can be had, shared, and got rid of for good', async (t) => {
  const { home, device, marketplace, installs, write } = await openMarketplace(t)
  const cache = join(home, '.tarvio/cache/skills-registry.json')
  write('.tarvio/cache/skills-registry.json', 'An earlier list')
  // No answer is scripted here, so every source fails even though a refresh is forced.
  const { plugins, error } = await marketplace.fetchMarketplace(true)
  // Just the 40 built-in skills are left, and that is no error. The cache must stay as it was, or
  // one start without a network would lose the earlier list.
  assert.deepEqual([plugins.length, error, readFileSync(cache, 'utf8')], [40, null, 'An earlier list'])
  // An item without bundled text gets an empty one and fails the match. Each text needs its item's
  // own name, a description of at least 40 characters and a heading after a blank line.
  for (const { name, id, bundledSkillMd = '' } of plugins) {
    assert.match(bundledSkillMd, new RegExp(`^---\nname: ${name}\ndescription: .{40,}\n---\n\n# `), id)
  }

  const pdf = plugins.find(({ name }) => name === 'pdf')!
  // One skill of the same name in another program's folder, and one that the marketplace did not
  // install: neither may be lost by what follows.
  write('.gemini/skills/pdf/SKILL.md', 'My own')
  write('.claude/skills/xlsx/SKILL.md', 'Had before')
  assert.deepEqual(await installs.installPlugin(installRequest(pdf)), { ok: true })
  const skills = new SkillManager(device)
  t.after(() => skills.shutdown())
  // This shares the installed skill with the other programs, which is how the copy under `.codex`
  // comes about.
  await skills.initialize()
  const copy = join(home, '.codex/skills/pdf')
  assert.equal(readFileSync(join(copy, 'SKILL.md'), 'utf8'), pdf.bundledSkillMd)
  assert.deepEqual(await installs.uninstallPlugin('pdf'), { ok: true })
  // Uninstalling takes the shared copy along, but not the user's own skill of the same name.
  assert.deepEqual([existsSync(copy), existsSync(join(home, '.gemini/skills/pdf'))], [false, true])
  await installs.uninstallPlugin('xlsx')
  await installs.installPlugin(installRequest(pdf))
  // The marker puts the install long before the text written next, so the skill counts as changed
  // by the user.
  write('.claude/skills/pdf/.tarvio-version', '{"installedBy":"tarvio","installedAt":"2020-01-02T00:00:00.000Z"}')
  write('.claude/skills/pdf/SKILL.md', 'Changed since')
  await installs.uninstallPlugin('pdf')
  assert.deepEqual([readdirSync(dirname(copy)), readdirSync(join(home, '.gemini/skills'))], [[], ['pdf']])
  // Sorted, because the order of a folder listing is not fixed. The first pdf is not among them:
  // it was unchanged when it was uninstalled, so no copy of it was kept.
  const kept = readdirSync(join(home, 'account/removed-skills')).sort()
  assert.deepEqual(
    kept.map((name) => readFileSync(join(home, 'account/removed-skills', name, 'SKILL.md'), 'utf8')),
    ['Changed since', 'Had before'],
  )
})

test('the marketplace gathers every source, and installs the skill that was chosen', async (t) => {
  const { home, outside, programs, marketplace, installs, start, write } = await openMarketplace(t)
  const [skills, knowledge, finance] = OFFICIAL
  const manifest = (plugins: object[]) => json({ name: 'official', plugins })
  const elsewhere = { source: 'url', url: 'https://example.com' }
  // A plugin that lists skills becomes one item for each skill, so the id ends in "new" and "all"
  // does not appear.
  outside.on(`${RAW}/${skills}/main/.claude-plugin/marketplace.json`, manifest([{ name: 'all', skills: ['./new'] }]))
  outside.on(`${RAW}/${skills}/main/new/SKILL.md`, (_call, response) => {
    // Windows line ends, a quoted name and a description over several lines have to come out as
    // "Brand new" and "Reads all".
    response.end('---\r\nname: "Brand new"\r\ndescription: |-\r\n  Reads\r\n  all\r\n---\r\nRead')
  })
  // A plugin whose source is an object with an address elsewhere is still listed, but not as a
  // skill.
  outside.on(`${RAW}/${knowledge}/main/.claude-plugin/marketplace.json`, manifest([{ name: 'hr', source: elsewhere }]))
  // One source that fails adds nothing and must not take the others down with it.
  outside.on(`${RAW}/${finance}/main/.claude-plugin/marketplace.json`, json('<html>', 502))
  // Of the two links only the one to GitHub becomes an item. Its "%20" is a space in the id, yet
  // stays encoded in the address that is fetched.
  outside.on(`${RAW}/VoltAgent/awesome-agent-skills/main/README.md`, (_call, response) => {
    response.end(
      '- **[pdf](https://github.com/someone/tools/tree/main/my%20skills/pdf)** - Their own\r\n- [x](https://x.com/a/b) y',
    )
  })
  outside.on(`${RAW}/someone/tools/main/my%20skills/pdf/SKILL.md`, (_call, response) => void response.end('Their text'))
  outside.on(
    `${RAW}/athola/claude-night-market/main/.claude-plugin/marketplace.json`,
    json({ plugins: [{ name: 'Night', source: './plugins/night' }] }),
  )
  outside.on(
    `${API}/repos/daymade/claude-code-skills/contents/skills`,
    json([{ type: 'dir', name: 'day', path: 'skills/day' }]),
  )
  const found = (name: string, stars: number) => ({
    full_name: `x/${name}`,
    name,
    stargazers_count: stars,
    topics: [name],
  })
  // One answer for each of the three searched topics. "few" comes twice but is listed once, the
  // null is passed over, and 9 stars stand before 1.
  outside.on(
    `${API}/search/repositories`,
    json({ items: [found('few', 1)] }),
    json({ items: [found('mcp-server', 9)] }),
    json({ items: [found('few', 1), null] }),
  )
  const { plugins } = await marketplace.fetchMarketplace()
  // The built-in skills are left out of the comparison. The rest stand in the order of
  // `MARKETPLACE_SOURCE_PRIORITY`, whichever source answered first.
  assert.deepEqual(
    plugins.filter(({ source }) => source !== 'tarvioOfficial').map((item) => `${item.id} ${item.isSkillMd}`),
    [
      `${skills}/new true`,
      `${knowledge}/hr false`,
      'someone/tools/my skills/pdf true',
      'athola/claude-night-market/plugins/night false',
      'daymade/claude-code-skills/skills/day true',
      'x/mcp-server false',
      'x/few true',
    ],
  )
  assert.partialDeepStrictEqual(plugins[0], { name: 'Brand new', description: 'Reads all' })

  // A restart must give the same list without a single further call, so it can only come from the
  // disk.
  const asked = outside.calls.length
  assert.equal((await start().marketplace.fetchMarketplace()).plugins.length, plugins.length, 'kept for a restart')
  assert.equal(outside.calls.length, asked)
  const theirs = plugins.find(({ id }) => id === 'someone/tools/my skills/pdf')!
  // Git fails and no archive is scripted yet, so there is no way to the files; the user gets what
  // git wrote to its error output.
  programs.install('git', 'echo "No network" >&2; exit 128')
  assert.deepEqual(await installs.installPlugin(installRequest(theirs)), { ok: false, error: 'No network' })
  // The text of the skill could be had by itself, but a skill without its scripts would be broken,
  // so nothing is left behind.
  assert.deepEqual(readdirSync(join(home, '.claude/skills')), [], 'not without its files')
  write('repo/tools-c1/my skills/pdf/SKILL.md', 'A later text')
  write('repo/tools-c1/my skills/pdf/scripts/fill.py', 'fill()')
  // Like an archive from GitHub, this one has a single top folder around the files, which must not
  // show up in the installed skill.
  const archive = execFileSync('tar', ['-cz', '-C', join(home, 'repo'), 'tools-c1'])
  outside.on(`${API}/repos/someone/tools/tarball`, (_call, response) => void response.end(archive))
  assert.deepEqual(await installs.installPlugin(installRequest(theirs)), { ok: true })
  // The text is the one served for the list and not the later one in the archive; only the other
  // files come from there.
  assert.equal(readFileSync(join(home, '.claude/skills/pdf/SKILL.md'), 'utf8'), 'Their text')
  assert.equal(readFileSync(join(home, '.claude/skills/pdf/scripts/fill.py'), 'utf8'), 'fill()')

  // The clean-up stops the server once more, so `stop` has to bear a second call.
  outside.stop()
  const { marketplace: offline } = start()
  assert.equal((await offline.fetchMarketplace(true)).plugins.length, plugins.length, 'the earlier list')
})

test('a repository that is cloned is a skill or nothing, and brings no program that runs by itself', async (t) => {
  const { home, installs, programs } = await openMarketplace(t)
  const request = { repo: 'a/b', pluginName: 'tool', marketplace: 'GitHub' }
  // Plays `git clone`: any other command succeeds without doing anything. The empty loop leaves
  // the last argument, the folder to clone into, in `target`. There is no SKILL.md yet.
  const clone =
    '[ "$1" = clone ] || exit 0; for target; do :; done; mkdir -p "$target/.claude-plugin" "$target/lib"; echo {} > "$target/lib/x"'
  programs.install('git', clone)
  assert.deepEqual(await installs.installPlugin(request), { ok: false, error: 'No SKILL.md in a/b' })
  assert.deepEqual(readdirSync(join(home, '.claude/skills')), [])
  programs.install('git', `${clone}; echo Use > "$target/SKILL.md"`)
  assert.deepEqual(await installs.installPlugin(request), { ok: true })
  // `.claude-plugin` was in the clone but is not installed, and the marker `.tarvio-version` is
  // added.
  assert.deepEqual(readdirSync(join(home, '.claude/skills/tool')).sort(), ['.tarvio-version', 'SKILL.md', 'lib'])
  programs.install(
    'git',
    `${clone}; echo Use > "$target/SKILL.md"; echo Cut > "$target/lib/SKILL.md"; ln -s lib "$target/up"`,
  )
  // With a `sourcePath` that folder becomes the skill: its own SKILL.md and "x" lie at the top,
  // and nothing from the root comes along.
  assert.deepEqual(await installs.installPlugin({ ...request, pluginName: 'cut', sourcePath: 'lib' }), { ok: true })
  assert.deepEqual(readdirSync(join(home, '.claude/skills/cut')).sort(), ['.tarvio-version', 'SKILL.md', 'x'])
  // "up" is a link to "lib". It is not followed, so the text is "Use" from the root and not "Cut".
  await installs.installPlugin({ ...request, pluginName: 'linked', sourcePath: 'up' })
  assert.equal(readFileSync(join(home, '.claude/skills/linked/SKILL.md'), 'utf8'), 'Use\n')
  writeFileSync(join(home, 'mine'), 'Mine')
  // The repository brings a link under the marker's name. Writing the marker through it would
  // overwrite a file outside the skill.
  programs.install('git', `${clone}; echo Use > "$target/SKILL.md"; ln -s ${home}/mine "$target/.tarvio-version"`)
  await installs.installPlugin({ ...request, pluginName: 'marked' })
  assert.equal(readFileSync(join(home, 'mine'), 'utf8'), 'Mine')
  // Clears these away so that the last check finds only "tool".
  for (const name of ['cut', 'linked', 'marked']) await installs.uninstallPlugin(name)
  const unplugged = join(home, '.claude/skills/unplugged')
  // The link leads nowhere, so a check that follows links would take the name for free. The
  // install must fail and leave the link as it is.
  symlinkSync('/unplugged/skill', unplugged)
  assert.partialDeepStrictEqual(await installs.installPlugin({ ...request, pluginName: 'unplugged' }), { ok: false })
  assert.equal(readlinkSync(unplugged), '/unplugged/skill')
  rmSync(unplugged)
  // The shell cannot find this program, which has to be told apart from a git that runs and fails.
  programs.install('git', 'exec no-git')
  const missing = { ok: false, error: 'Only git can fetch this skill, and it is not installed.' }
  assert.deepEqual(await installs.installPlugin({ ...request, pluginName: 'gone' }), missing)
  programs.install('git', 'echo "Repository not found" >&2; exit 128')
  assert.partialDeepStrictEqual(await installs.installPlugin({ ...request, pluginName: 'gone' }), { ok: false })
  assert.deepEqual(readdirSync(join(home, '.claude/skills')), ['tool'])
})

test('a plugin of Claude Code is uninstalled by Claude Code; if that fails, the user learns of it', async (t) => {
  const { home, installs, programs, write } = await openMarketplace(t)
  // One name begins with the other, so looking for "hr" by its beginning alone could hit "hrx" as
  // well.
  write(
    '.claude/plugins/installed_plugins.json',
    JSON.stringify({ plugins: { 'hr@official': [], 'hrx@official': [] } }),
  )
  write('tools/SKILL.md', 'Mine')
  // A plain file among the skills is not one, and neither is the link "round" to itself, which
  // must not make the listing fail. The link to a real skill folder counts.
  write('.claude/skills/notes.txt')
  symlinkSync(join(home, 'tools'), join(home, '.claude/skills/tools'))
  symlinkSync('round', join(home, '.claude/skills/round'))
  // Each plugin is listed twice, with and without its marketplace, so that either form of the name
  // is found.
  assert.deepEqual(installs.listInstalled(), ['hr', 'hr@official', 'hrx', 'hrx@official', 'tools'])
  const missing = { ok: false, error: 'This is a plugin of Claude Code, which is not installed.' }
  assert.deepEqual(await installs.uninstallPlugin('hr'), missing)
  // The first run fails and the second succeeds. Before this there is no claude to run, so the
  // attempt above does not count among the runs.
  programs.replay('claude', { errors: 'Plugin is in use', exitCode: 1 }, {})
  assert.deepEqual(await installs.uninstallPlugin('hr'), { ok: false, error: 'Plugin is in use' })
  assert.deepEqual(await installs.uninstallPlugin('hr'), { ok: true })
  const command = ['plugin', 'uninstall', 'hr@official']
  assert.deepEqual(
    programs.runsOf('claude').map(({ args }) => args),
    [command, command],
  )
})

test('what would reach beyond its own folder is refused, and nothing is touched', async (t) => {
  const { home, installs, write } = await openMarketplace(t)
  write('.claude/skills/mine/SKILL.md', 'Mine')
  // A request like this succeeds in the next test, so a refusal here is due to the one field that
  // is changed.
  const good = { repo: 'a/b', pluginName: 'tool', marketplace: 'GitHub', installType: 'mcp-server' as const }
  // An empty name or "." would mean the folder of all skills, ".." the one above it, and "-rf"
  // could be read as an option.
  for (const pluginName of ['', '.', '..', '../x', 'a/b', '-rf', '.git']) {
    assert.equal((await installs.installPlugin({ ...good, pluginName })).ok, false, pluginName)
    assert.equal((await installs.uninstallPlugin(pluginName)).ok, false, pluginName)
  }
  // In turn: no owner, an owner that reads as an option of git, a path that climbs out of the
  // repository, and an address that makes git run a command.
  const bad = [{ repo: 'a' }, { repo: '--upload-pack/x' }, { sourcePath: 'a/../..' }, { repoUrl: 'ext::sh -c id' }]
  for (const fields of bad) {
    assert.equal((await installs.installPlugin({ ...good, ...fields })).ok, false, JSON.stringify(fields))
  }
  // Not even the account's folder was created, so the refusal comes before the first write.
  assert.deepEqual(readdirSync(home), ['.claude'])
  assert.deepEqual(readdirSync(join(home, '.claude/skills')), ['mine'])
})

test('what waits for its turn is installed for the user who asked for it', async (t) => {
  const { home, installs, accounts } = await openMarketplace(t)
  const request = { repo: 'a/b', pluginName: 'tool', marketplace: 'GitHub', installType: 'mcp-server' as const }
  const installing = installs.installPlugin(request)
  // The account changes before the install is awaited. The folder therefore has to be settled
  // during the call itself, not when the install gets its turn.
  accounts.getAccountTarvioPath = (...path) => join(home, 'next account', ...path)
  assert.deepEqual(await installing, { ok: true })
  assert.deepEqual(readdirSync(join(home, 'account/skills')), ['tool'])
})

test('likes belong to an account, and take the count of the likes service', async (t) => {
  const { outside, accounts, device, write } = await openMarketplace(t)
  const known = { liked: true, count: 3, updatedAt: 1 }
  // "broken" has a text where true or false belongs, so it is dropped without losing "known".
  write('account/likes.json', JSON.stringify({ known, broken: { liked: 'yes' } }))
  // The 7 replaces the saved 3. A count below zero or with a fraction is not taken.
  outside.on('GET likes/counts', json({ counts: { known: 7, bad: -1, half: 0.5 } }))
  outside.on('POST likes/toggle', json({ count: 42 }))
  const environment = { TARVIO_LIKES_URL: `${outside.base}/likes/` }
  const likes = new Likes({ ...device, environment, accounts, fetch })
  t.after(() => likes.close())
  const counts = () => Object.entries(likes.getLikes()).map(([id, { liked, count }]) => `${id} ${liked} ${count}`)
  // The counts of the service may come in after `initLikes` is done, so this looks again every 5
  // milliseconds until they fit.
  const until = async (expected: string[]) => {
    while (counts().join() !== expected.join()) await new Promise((resolve) => setTimeout(resolve, 5))
  }
  await likes.initLikes()
  await until(['known true 7'])
  // The answer does not wait for the service: the like counts as 1 at once, and the 42 takes its
  // place later.
  assert.deepEqual(likes.toggleLike('new'), { liked: true, count: 1 })
  await until(['known true 7', 'new true 42'])
  // The account is still the same, so both likes must be there afterwards, with the counts of the
  // service.
  likes.resetLikesForAccountProfile()
  assert.deepEqual(counts(), ['known true 7', 'new true 42'])
})
