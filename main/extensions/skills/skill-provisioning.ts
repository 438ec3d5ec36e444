/** Installs the pinned skills at each start, where they are missing, damaged or old. The user's own skills stay as they are. */
import { cpSync, existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { SkillStatus } from '../../../window-bridge/skills.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { downloadRepository } from '../import/repository-archive.ts'
import { PINNED_SKILLS, type PinnedSkill } from './pinned-skills.ts'
import { isTaken, putInPlace, removePluginFolders, temporaryFolderFor } from './skill-folders.ts'
import { readSkillVersionMarker, writeSkillVersionMarker } from './version-marker.ts'

const DOWNLOAD_LIMITS = { transferSeconds: 60, timeoutMs: 60_000 }

type Report = (status: SkillStatus) => void

type Dependencies = {
  homeFolder: string
  /** With the skills that come with the app. */
  appFolder: string
  programs: LocalPrograms
  now: () => number
  log: (message: string) => void
}

/**
 * Skills are handled strictly one after the other, and a failure ends only the skill that it
 * belongs to. What an earlier start left is known solely from the folder and its marker.
 */
export class SkillProvisioning {
  readonly #dependencies: Dependencies
  readonly #skills: PinnedSkill[]

  constructor(dependencies: Dependencies, skills = PINNED_SKILLS) {
    this.#dependencies = dependencies
    this.#skills = skills
  }

  async provisionSkills(report: Report): Promise<void> {
    const { log } = this.#dependencies
    log(`Checking ${this.#skills.length} skill(s)`)
    for (const skill of this.#skills) {
      // Reported before the disk is looked at, so that even a skill that is skipped or fails at
      // once has had a first status.
      report({ name: skill.name, state: 'pending' })
      // #install reports its own failures, so this catch is for what goes wrong before it, such as
      // a marker that can't be read.
      try {
        await this.#checkProvisionedSkill(skill, report)
      } catch (error) {
        log(`Unexpected error installing ${skill.name}: ${errorMessage(error)}`)
        report({ name: skill.name, state: 'failed', error: errorMessage(error) })
      }
    }
    log('Skill provisioning complete')
  }

  async #checkProvisionedSkill(skill: PinnedSkill, report: Report) {
    const { homeFolder, log } = this.#dependencies
    const { name, version, requiredFiles } = skill
    const target = join(homeFolder, '.claude/skills', name)
    if (isTaken(target)) {
      const marker = readSkillVersionMarker(target)
      // A marker that isn't valid JSON counts like none at all: the folder is then the user's,
      // whatever is missing in it.
      if (!marker) {
        log(`Skipping ${name}: user-managed (no .tarvio-version)`)
        return report({ name, state: 'skipped', reason: 'user-managed' })
      }
      // Versions are compared for equality, not order: with 2 pinned, an installed 3 is replaced
      // just as 1 is.
      if (marker.isOurs && marker.version === version) {
        const missing = findMissingRequiredFile(target, requiredFiles)
        if (!missing) {
          log(`Skipping ${name}: already at v${version}`)
          return report({ name, state: 'skipped', reason: 'up-to-date' })
        }
        log(`Repairing ${name}: version matches but ${missing}`)
      }
      log(`Updating ${name}: v${marker.version} → v${version}`)
    }
    await this.#install(skill, target, report)
  }

  async #install(skill: PinnedSkill, target: string, report: Report) {
    const { now, log } = this.#dependencies
    const { name, source, version, requiredFiles } = skill
    const kind = source.type === 'bundled' ? 'bundled skill ' : ''
    report({ name, state: 'downloading' })
    let temporary: string | undefined
    try {
      // Inside the try, so that a failure here is reported as well. `temporary` is then still
      // undefined, and the catch has nothing to remove.
      temporary = temporaryFolderFor(target)
      await this.#fetchFiles(skill, temporary)
      report({ name, state: 'validating' })
      // Checked before the target is touched: after an incomplete download the installed skill is
      // still there as it was.
      const missing = findMissingRequiredFile(temporary, requiredFiles)
      if (missing) throw new Error(`Validation failed: ${missing}`)
      // The second look at the target, since the user may have put a skill of that name there
      // during the download. A folder whose marker names another installer is turned away here
      // too.
      if (isTaken(target) && !readSkillVersionMarker(target)?.isOurs) {
        rmSync(temporary, { recursive: true, force: true })
        return report({ name, state: 'skipped', reason: 'user-managed' })
      }
      removePluginFolders(temporary)
      const origin = source.type === 'github' ? `github:${source.repo}@${source.commitSha}` : 'bundled'
      // The marker goes in before the folder is moved. A skill put in place without it would pass
      // for the user's own at the next start, and never be updated again.
      writeSkillVersionMarker(temporary, { version, source: origin }, now())
      putInPlace(temporary, target)
      log(`Installed ${kind}${name} v${version}`)
      report({ name, state: 'installed' })
    } catch (error) {
      // The error isn't thrown on, so provisionSkills goes on with the next skill.
      log(`Failed to install ${kind}${name}: ${errorMessage(error)}`)
      if (temporary) rmSync(temporary, { recursive: true, force: true })
      report({ name, state: 'failed', error: errorMessage(error) })
    }
  }

  async #fetchFiles({ name, source }: PinnedSkill, folder: string) {
    const { appFolder, programs, log } = this.#dependencies
    if (source.type === 'github') {
      const { repo, path, commitSha } = source
      log(`Downloading ${name} from ${repo}@${commitSha}`)
      return downloadRepository({ repo, ref: commitSha, folder: path }, folder, programs, DOWNLOAD_LIMITS)
    }
    const bundled = join(appFolder, 'skills', name)
    log(`Copying bundled skill ${name} from ${bundled}`)
    if (!existsSync(bundled)) throw new Error(`Bundled skill source not found: ${bundled}`)
    cpSync(bundled, folder, { recursive: true })
  }
}

/**
 * Names just the first missing file, and returns null when none is missing or the list is empty.
 * Only existence counts: an empty file passes.
 */
function findMissingRequiredFile(folder: string, files: string[]): string | null {
  const missing = files.find((file) => !existsSync(join(folder, file)))
  return missing === undefined ? null : `Missing required file: ${missing}`
}
