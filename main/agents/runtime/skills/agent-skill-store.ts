/**
 * The skills of the agents: a folder of markdown files for each agent, with their earlier texts and a log of what has changed
 * them. The user may edit the files, so every reading starts from what the folder holds.
 */
import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type {
  AgentSkillRecord,
  SkillChangelogEntry,
  SkillHistoryVersion,
} from '../../../../window-bridge/agent-skills.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { withFolderLock } from '../../../files/folder-lock.ts'
import { isFileName } from '../../../files/is-file-name.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
import { findStem, listMarkdownFiles, readMarkdownFile, stemFor, withoutEnding } from '../markdown-files.ts'
import { appendChangelog, listRecentChanges } from './skill-changelog.ts'
import { readSkill } from './skill-document.ts'
import { copyToHistory, listHistoryVersions, locateHistory, readHistoryVersion } from './skill-history.ts'

const SHOWN_CHANGES = 50

type Dependencies = {
  /** Called at each use, so that the skills follow the signed-in account. */
  locateAgentsFolder: () => string
  now: () => number
  log: (message: string) => void
}

type LoggedChange = Pick<SkillChangelogEntry, 'agentId' | 'runId' | 'skill' | 'action' | 'rationale'>

export type SkillChange = LoggedChange & {
  /** null deletes the skill. */
  content: string | null
}

export type SkillChangeResult =
  | { ok: true; skill: AgentSkillRecord | null; historyVersion: number | null; changelogId: string }
  | { ok: false; error: 'history_copy_failed' | 'write_failed'; detail: string }

export class AgentSkillStore {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Sorted by name. A skill whose header cannot be read is left out. */
  listAgentSkills(agentId: string): AgentSkillRecord[] {
    const folder = this.#locateSkills(agentId)
    return folder === null ? [] : listMarkdownFiles(folder).flatMap((file) => readSkill(file) ?? [])
  }

  getAgentSkill(agentId: string, name: string): AgentSkillRecord | null {
    const place = this.#find(agentId, name)
    return place && readSkillFile(place)
  }

  // ---- plain changes, which stand in no log

  /**
   * Replaces a skill that is stored under the same name, whose text is kept: the agent may have learnt it in weeks. null when
   * the text was written, but has no readable header.
   */
  addAgentSkill(agentId: string, name: string, content: string): AgentSkillRecord | null {
    const folder = this.#locateSkills(agentId)
    if (folder === null) return null
    const place = { folder, stem: stemFor(name, 'skill') }
    return this.whileLocked(agentId, () => {
      const copy = existsSync(pathOf(place)) ? copyToHistory(folder, place.stem) : null
      if (copy?.ok === false) throw new Error(`The earlier text of ${place.stem} could not be kept: ${copy.error}`)
      writeFileAtomically(pathOf(place), content)
      return readSkillFile(place)
    })
  }

  /** null when there is no such skill, too. */
  updateAgentSkill(agentId: string, name: string, content: string): AgentSkillRecord | null {
    const place = this.#find(agentId, name)
    if (!place || !existsSync(pathOf(place))) return null
    writeFileAtomically(pathOf(place), content)
    return readSkillFile(place)
  }

  removeAgentSkill(agentId: string, name: string): boolean {
    const place = this.#find(agentId, name)
    if (!place || !existsSync(pathOf(place))) return false
    try {
      rmSync(pathOf(place))
      return true
    } catch (error) {
      this.#log(`${place.stem} was not deleted: ${errorMessage(error)}`)
      return false
    }
  }

  // ---- changes that can be undone

  /** No other process changes the agent's skills meanwhile in this way. */
  whileLocked<Answer>(agentId: string, work: () => Answer): Answer {
    const folder = this.#locateSkills(agentId)
    return folder !== null && canBeMade(folder) ? withFolderLock(folder, work) : work()
  }

  /** Keeps what stood there before, also where it could not be read as a skill, and logs the change. */
  changeSkill({ content, ...change }: SkillChange): SkillChangeResult {
    const { agentId, skill } = change
    const place = this.#find(agentId, withoutEnding(skill))
    if (!place) return { ok: false, error: 'write_failed', detail: `No agent has the id "${agentId}"` }
    const { folder, stem } = place

    const copy = existsSync(pathOf(place)) ? copyToHistory(folder, stem) : null
    if (copy?.ok === false) return { ok: false, error: 'history_copy_failed', detail: copy.error }
    const previous = readMarkdownFile(folder, `${stem}.md`)
    try {
      if (content === null) rmSync(pathOf(place))
      else writeFileAtomically(pathOf(place), content)
    } catch (error) {
      return { ok: false, error: 'write_failed', detail: errorMessage(error) }
    }

    const historyVersion = copy?.version ?? null
    const changelogId = this.#logChange(change, {
      oldSha256: previous && hashOf(previous.content),
      newSha256: content === null ? null : hashOf(content),
      historyVersion,
      scanRule: null,
    })
    return { ok: true, skill: readSkillFile(place), historyVersion, changelogId }
  }

  logBlockedChange(change: Omit<LoggedChange, 'action'>, scanRule: string, liveContent: string | null): void {
    this.#logChange(
      { ...change, action: 'blocked-by-scan' },
      { oldSha256: liveContent === null ? null : hashOf(liveContent), newSha256: null, historyVersion: null, scanRule },
    )
  }

  /** One skill may be called by several names. */
  getStoredName(agentId: string, name: string): string {
    return this.#find(agentId, withoutEnding(name))?.stem ?? name
  }

  /** The newest change first. */
  listRecentChanges(agentId: string, limit = SHOWN_CHANGES): SkillChangelogEntry[] {
    const folder = this.#locateSkills(agentId)
    return folder === null ? [] : listRecentChanges(folder, limit)
  }

  /** The oldest version first. */
  listHistoryVersions(agentId: string, name: string): SkillHistoryVersion[] {
    const place = this.#find(agentId, name)
    return place ? listHistoryVersions(place.folder, place.stem) : []
  }

  readHistoryVersion(agentId: string, name: string, version: number): string | null {
    const place = this.#find(agentId, name)
    return place && readHistoryVersion(place.folder, place.stem, version)
  }

  /** A change is made when this is called, so it counts also when it cannot be logged. */
  #logChange(
    change: LoggedChange,
    effect: Pick<SkillChangelogEntry, 'oldSha256' | 'newSha256' | 'historyVersion' | 'scanRule'>,
  ): string {
    const id = randomUUID()
    const { agentId, runId, skill, action, rationale } = change
    const entry = { id, timestamp: this.#dependencies.now(), agentId, runId, skill, action, rationale, ...effect }
    try {
      const folder = this.#locateSkills(agentId)
      if (folder !== null) appendChangelog(folder, entry)
    } catch (error) {
      this.#log(`a change of ${skill} was not logged: ${errorMessage(error)}`)
    }
    return id
  }

  /** Earlier texts outlive their skill, so the place of a deleted one is found by them. */
  #find(agentId: string, name: string): SkillPlace | null {
    const folder = this.#locateSkills(agentId)
    if (folder === null) return null
    const stem = findStem(
      name,
      stemFor(name, 'skill'),
      (exact) => existsSync(pathOf({ folder, stem: exact })) || existsSync(locateHistory(folder, exact)),
    )
    return stem === null ? null : { folder, stem }
  }

  /** null for an id that leads elsewhere. */
  #locateSkills(agentId: string): string | null {
    return isFileName(agentId) ? join(this.#dependencies.locateAgentsFolder(), agentId, 'skills') : null
  }

  #log(message: string) {
    this.#dependencies.log(`[agent-skills] ${message}`)
  }
}

/** Where it can't, the work finds out why, and says so. */
function canBeMade(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true })
    return true
  } catch {
    return false
  }
}

/** `stem` is the file name without its ending. */
type SkillPlace = { folder: string; stem: string }

function pathOf({ folder, stem }: SkillPlace): string {
  return join(folder, `${stem}.md`)
}

function readSkillFile({ folder, stem }: SkillPlace): AgentSkillRecord | null {
  const file = readMarkdownFile(folder, `${stem}.md`)
  return file && readSkill(file)
}

function hashOf(content: string): string {
  return createHash('sha256').update(content).digest('hex')
}
