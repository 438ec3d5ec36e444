/** Brings items of the marketplace to this computer, and takes them away again with all that they have left. */
import { cpSync, lstatSync, realpathSync, rmSync, statSync } from 'node:fs'
import { basename, join, relative, resolve } from 'node:path'
import type { PluginInstallRequest } from '../../../window-bridge/marketplace.ts'
import { errorMessage, type Result } from '../../../window-bridge/result.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import { isFileName } from '../../files/is-file-name.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { downloadRepository } from '../import/repository-archive.ts'
import { listFolders, locateCliDirs } from '../skills/cli-skills.ts'
import { parseSkillFile } from '../skills/skill-file.ts'
import { isTaken, lastChangeIn, putInPlace, removePluginFolders, temporaryFolderFor } from '../skills/skill-folders.ts'
import { readSkillVersionMarker, writeSkillVersionMarker } from '../skills/version-marker.ts'
import { type GitHubFiles, gitHubAddress } from './github-files.ts'
import type { SkillMarketplace } from './skill-marketplace.ts'

const CLONE_TIMEOUT_MS = 30_000
const DOWNLOAD_LIMITS = { transferSeconds: 30, timeoutMs: 30_000 }
const PLUGIN_TIMEOUT_MS = 15_000
/** What changes later in a skill was changed by the user. */
const INSTALLING_MS = 60_000
/** Of a skill that came without one. */
const NO_VERSION = '0.0.0'

type Dependencies = {
  homeFolder: string
  accounts: Pick<AccountProfiles, 'getAccountTarvioPath'>
  marketplace: Pick<SkillMarketplace, 'getSkillText' | 'isBuiltin'>
  files: GitHubFiles
  programs: LocalPrograms
  now: () => number
  log: (message: string) => void
}

export class MarketplaceInstalls {
  readonly #dependencies: Dependencies
  #allBefore: Promise<unknown> = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Names of folders, and of plugins both with and without their marketplace. */
  listInstalled(): string[] {
    const { accounts } = this.#dependencies
    const plugins = this.#listPlugins().flatMap((key) => [key.split('@')[0]!, key].filter(Boolean))
    const folders = [
      this.#skillsFolder,
      accounts.getAccountTarvioPath('skills'),
      accounts.getAccountTarvioPath('commands'),
    ]
    // Also those that the user has linked there: installing would write over them.
    return [...new Set([...plugins, ...folders.flatMap(listFolders).map((folder) => basename(folder))])]
  }

  installPlugin(request: PluginInstallRequest): Promise<Result> {
    const { repo, pluginName, sourcePath = '', repoUrl } = request
    const fault = findFault(pluginName, repo, sourcePath, repoUrl)
    return fault
      ? Promise.resolve({ ok: false, error: fault })
      : this.#inTurn('installPlugin', (accountFolder) => this.#install(request, accountFolder))
  }

  uninstallPlugin(pluginName: string): Promise<Result> {
    const fault = findFault(pluginName)
    return fault
      ? Promise.resolve({ ok: false, error: fault })
      : this.#inTurn('uninstallPlugin', (accountFolder) => this.#remove(pluginName, accountFolder))
  }

  // ---- installing

  async #install(request: PluginInstallRequest, accountFolder: string): Promise<Result> {
    const { now } = this.#dependencies
    const { repo, pluginName: name, marketplace, installType, sourcePath = '', installCommand = '' } = request
    const repoUrl = request.repoUrl || gitHubAddress(repo)
    const common = { name, repo, repoUrl, marketplace, installType, installedAt: now() }
    if (installType === 'mcp-server') {
      const path = join(accountFolder, 'skills', name, 'config.json')
      return this.#writeManifest(path, { ...common, installCommand })
    }
    if (installType === 'slash-command') {
      const path = join(accountFolder, 'commands', name, 'manifest.json')
      return this.#writeManifest(path, { ...common, sourcePath })
    }
    return request.isSkillMd === false ? this.#installClaudePlugin(request) : this.#installSkill(request)
  }

  #writeManifest(path: string, manifest: object): Result {
    writeFileAtomically(path, JSON.stringify(manifest, null, 2))
    this.#dependencies.log(`installPlugin: wrote ${path}`)
    return { ok: true }
  }

  async #installSkill({ repo, pluginName, sourcePath = '', repoUrl }: PluginInstallRequest): Promise<Result> {
    const { marketplace, log } = this.#dependencies
    const target = join(this.#skillsFolder, pluginName)
    const folder = sourcePath || `skills/${pluginName}`
    const text = marketplace.getSkillText({ repo, sourcePath }) ?? (await this.#fetchSkillText(repo, folder))
    if (text === null) return this.#cloneSkill(repo, repoUrl, folder, target)
    if (isTaken(target)) {
      writeFileAtomically(join(target, 'SKILL.md'), text)
    } else {
      const temporary = temporaryFolderFor(target)
      try {
        const isWhole = marketplace.isBuiltin({ repo, sourcePath }) || (await this.#fetchFiles(repo, folder, temporary))
        if (!isWhole) return await this.#cloneSkill(repo, repoUrl, folder, target)
        const path = join(temporary, 'SKILL.md')
        rmSync(path, { recursive: true, force: true }) // it may be a link, to any file of the user
        writeFileAtomically(path, text)
        this.#finishSkill(temporary, target, `${repo}/${sourcePath}`)
      } finally {
        rmSync(temporary, { recursive: true, force: true })
      }
    }
    log(`installPlugin: wrote ${target}/SKILL.md`)
    return { ok: true }
  }

  async #fetchSkillText(repo: string, folder: string): Promise<string | null> {
    const path = `${folder}/SKILL.md`
    this.#dependencies.log(`installPlugin: fetching ${path} of ${repo}`)
    const { ok, body } = await this.#dependencies.files.read(repo, path)
    return ok ? body : null
  }

  /** Most instructions name scripts and pages beside them. GitHub refuses them to an address that has asked it too often. */
  async #fetchFiles(repo: string, folder: string, target: string): Promise<boolean> {
    const { programs, log } = this.#dependencies
    try {
      await downloadRepository({ repo, folder }, target, programs, DOWNLOAD_LIMITS)
      return true
    } catch (error) {
      log(`installPlugin: no files of ${repo}/${folder}: ${errorMessage(error)}`)
      return false
    }
  }

  async #cloneSkill(repo: string, repoUrl: string | undefined, folder: string, target: string): Promise<Result> {
    const { programs, log } = this.#dependencies
    if (isTaken(target)) return { ok: false, error: `There is already a skill in ${target}` }
    const address = repoUrl || `${gitHubAddress(repo)}.git`
    const temporary = temporaryFolderFor(target)
    try {
      // Git would ask for a password where a repository is missing.
      const git = (...args: string[]) =>
        programs.run('env', ['GIT_TERMINAL_PROMPT=0', 'git', ...args], CLONE_TIMEOUT_MS)
      // Of a large repository, only the files that are checked out are fetched.
      const partly = ['--depth=1', '--filter=blob:none', '--no-checkout']
      const checkOut = (path: string) => git('-C', temporary, 'checkout', '--quiet', 'HEAD', '--', path)
      let done = await git('clone', '--quiet', ...partly, '--', address, temporary)
      if (done.ok) await checkOut(folder)
      if (done.ok && !findSkillFolder(temporary, folder)) done = await checkOut('.')
      if (!done.ok) {
        if (done.reason === 'not-started') throw new Error('Only git can fetch this skill, and it is not installed.')
        return { ok: false, error: done.error || `Failed to fetch SKILL.md and git clone failed for ${address}` }
      }
      const skill = findSkillFolder(temporary, folder)
      if (!skill) return { ok: false, error: `No SKILL.md in ${repo}` }
      this.#finishSkill(skill, target, `${repo}/${relative(temporary, skill)}`)
      log(`installPlugin: git cloned ${address} → ${target}`)
      return { ok: true }
    } finally {
      rmSync(temporary, { recursive: true, force: true })
    }
  }

  #finishSkill(temporary: string, target: string, origin: string) {
    removePluginFolders(temporary)
    writeSkillVersionMarker(temporary, { version: NO_VERSION, source: `github:${origin}` }, this.#dependencies.now())
    putInPlace(temporary, target)
  }

  async #installClaudePlugin({ repo, pluginName, marketplace }: PluginInstallRequest): Promise<Result> {
    const added = await this.#runClaude('marketplace', 'add', repo)
    if (!added.ok && !`${added.error}${added.output}`.includes('already added')) {
      return { ok: false, error: added.error || 'Failed to add marketplace' }
    }
    const installed = await this.#runClaude('install', `${pluginName}@${marketplace}`)
    return installed.ok ? { ok: true } : { ok: false, error: installed.error || 'Failed to install plugin' }
  }

  // ---- removing

  /** All folders at one go: skills that are copied among the CLIs would come back from a copy. */
  async #remove(pluginName: string, accountFolder: string): Promise<Result> {
    const { homeFolder, now, log } = this.#dependencies
    for (const key of this.#listPlugins().filter((key) => key.split('@')[0] === pluginName)) {
      const removed = await this.#runClaude('uninstall', key)
      if (!removed.ok) return { ok: false, error: removed.error }
    }
    const { codex, gemini } = locateCliDirs(homeFolder)
    const skill = join(this.#skillsFolder, pluginName)
    if (lstatSync(skill, { throwIfNoEntry: false })?.isDirectory() && hasOwnWork(skill)) {
      const kept = join(accountFolder, 'removed-skills', `${pluginName}-${now()}`)
      cpSync(skill, kept, { recursive: true, verbatimSymlinks: true })
      log(`uninstallPlugin: kept a copy in ${kept}`)
    }
    const instructions = readInstructions(skill)
    const copies = [codex, gemini]
      .map((dir) => join(dir, pluginName))
      // A skill that the user had before has no marker, and neither have its copies.
      .filter(
        (copy) => readSkillVersionMarker(copy)?.isOurs || (instructions && readInstructions(copy) === instructions),
      )
    const own = [skill, join(accountFolder, 'skills', pluginName), join(accountFolder, 'commands', pluginName)]
    for (const path of [...copies, ...own]) {
      try {
        rmSync(path, { recursive: true, force: true })
        log(`uninstallPlugin: removed ${path}`)
      } catch (error) {
        log(`uninstallPlugin: skipped ${path}: ${errorMessage(error)}`)
      }
    }
    return { ok: true }
  }

  // ---- what there is

  get #skillsFolder() {
    return locateCliDirs(this.#dependencies.homeFolder).claude
  }

  /** Of Claude Code, as `<name>@<marketplace>`. */
  #listPlugins(): string[] {
    const file = readJsonFile(join(this.#dependencies.homeFolder, '.claude/plugins/installed_plugins.json'))
    return file.ok && isRecord(file.value) && isRecord(file.value.plugins) ? Object.keys(file.value.plugins) : []
  }

  async #runClaude(...args: string[]) {
    const { programs } = this.#dependencies
    const program = await programs.findWithLoginShell('claude')
    if (!program) throw new Error('This is a plugin of Claude Code, which is not installed.')
    return programs.run(program, ['plugin', ...args], PLUGIN_TIMEOUT_MS)
  }

  /**
   * One after the other, so that nothing is removed that is just being installed. What waits is done for the user who asked
   * for it, also when another one has signed in meanwhile.
   */
  #inTurn(name: string, work: (accountFolder: string) => Promise<Result>): Promise<Result> {
    const accountFolder = this.#dependencies.accounts.getAccountTarvioPath()
    const turn = this.#allBefore
      .then(() => work(accountFolder))
      .catch((error) => {
        this.#dependencies.log(`${name} error: ${errorMessage(error)}`)
        return { ok: false as const, error: errorMessage(error) }
      })
    this.#allBefore = turn
    return turn
  }
}

/** The one that was asked for, which a branch of another name may have kept from being read, else the whole repository. */
function findSkillFolder(repository: string, wanted: string): string | undefined {
  return [resolve(repository, wanted), repository].find((folder) => {
    // A link would show the models whatever it leads to.
    const isThere = lstatSync(join(folder, 'SKILL.md'), { throwIfNoEntry: false })?.isFile()
    return isThere && realpathSync(folder) === resolve(realpathSync(repository), relative(repository, folder))
  })
}

/** The user may have changed it since, or it only has the name of one in the list. Nobody asks before it goes. */
function hasOwnWork(skill: string): boolean {
  const marker = readSkillVersionMarker(skill)
  return !marker?.isOurs || lastChangeIn(skill) > marker.installedAt + INSTALLING_MS
}

function readInstructions(skill: string): string | null {
  const path = join(skill, 'SKILL.md')
  try {
    return statSync(path).isFile() ? parseSkillFile(path).content : null
  } catch {
    return null
  }
}

/** All of it comes from the web, and ends up in paths and commands. */
function findFault(pluginName: string, repo?: string, sourcePath = '', repoUrl?: string): string | null {
  if (!isFileName(pluginName) || /^[.-]/.test(pluginName)) return `"${pluginName}" can't be the name of a folder`
  if (repo !== undefined && !/^\w[\w.-]*\/[\w.-]+$/.test(repo)) return `"${repo}" is no repository`
  if (/^[/\\]|(^|[/\\])\.\.([/\\]|$)/.test(sourcePath)) return `"${sourcePath}" lies outside the repository`
  if (repoUrl && !repoUrl.startsWith('https://')) return `"${repoUrl}" is no secure web address`
  return null
}
