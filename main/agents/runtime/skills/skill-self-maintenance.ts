/** An agent corrects its own skills: seldom, with a reason, and never without a copy of what stood there before. */
import type { AgentSkillRecord, SkillChangelogEntry } from '../../../../window-bridge/agent-skills.ts'
import type { AgentSkillStore } from './agent-skill-store.ts'
import { locatePatchTarget } from './locate-patch-target.ts'
import { setSkillFrontmatterField, splitSkill } from './skill-document.ts'
import { type SkillScanRule, validateSkillWrite } from './skill-write-scan.ts'

/**
 * Counted without the blanks around it: "  too short  " has 9 characters left and is refused.
 */
const MIN_RATIONALE_LENGTH = 10
const MIN_PATCH_TARGET_LENGTH = 20
/**
 * A name that fails the scan can be of any length, so it is cut before it goes into the log.
 */
const MAX_LOGGED_NAME_LENGTH = 64

export type SkillManageRequest = {
  action: 'create' | 'edit' | 'patch' | 'delete'
  name: string
  /** Of `create` and `edit`: the whole new file. */
  content?: string
  /** Of `patch`. */
  old_string?: string
  new_string?: string
  rationale?: string
}

export type SkillManageContext = {
  agentId: string
  /**
   * Asked anew for each request that gets past the call limit and the rationale check.
   */
  getRunId: () => string | null
  /** Counts the calls of the run. */
  incrementAndGetCallCount: () => number
  maxCallsPerRun: number
}

type Refusal = { ok: false; error: string; detail: string }
export type SkillManageResult =
  | {
      ok: true
      action: SkillManageRequest['action']
      skill: string
      historyVersion: number | null
      changelogId: string
    }
  | Refusal

type Dependencies = { agentSkillStore: AgentSkillStore; now: () => number }

export class SkillSelfMaintenance {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Refused calls count, too. */
  async runSkillManage(context: SkillManageContext, request: SkillManageRequest): Promise<SkillManageResult> {
    const { maxCallsPerRun, agentId } = context
    // Counting comes before every other check. With a limit of 2 the third call gets 3 and is
    // refused, even if the first two changed nothing.
    if (context.incrementAndGetCallCount() > maxCallsPerRun) {
      const detail = `Already used ${maxCallsPerRun} of ${maxCallsPerRun} skill_manage calls this run.`
      return refuse('skill_manage_rate_limit', detail)
    }
    const { rationale = '' } = request
    if (rationale.trim().length < MIN_RATIONALE_LENGTH) {
      const detail = `rationale must be at least ${MIN_RATIONALE_LENGTH} characters describing why.`
      return refuse('rationale_required', detail)
    }
    const change = { agentId, runId: context.getRunId(), skill: request.name, rationale }
    // Only the name is judged here, as empty content passes the other rules. It happens before the
    // name is used to look anything up, and it is the one scan that a deletion goes through, since
    // #write is skipped for it.
    const scan = validateSkillWrite({ skillName: request.name, newContent: '', prevContent: null })
    if (!scan.ok) {
      return this.#block({ ...change, skill: request.name.slice(0, MAX_LOGGED_NAME_LENGTH) }, scan, null)
    }
    // The lookup, the scan against the earlier text and the write share one lock, so the text that
    // was compared is the text that gets replaced.
    return this.#dependencies.agentSkillStore.whileLocked(agentId, () => this.#change(change, request))
  }

  /**
   * Runs inside the lock. It first settles whether the skill may or must exist, then gets the new
   * text, and hands both to the store.
   */
  #change(change: LoggedChange, request: SkillManageRequest): SkillManageResult {
    const { agentSkillStore } = this.#dependencies
    const { action, name } = request
    const live = agentSkillStore.getAgentSkill(change.agentId, name)
    if (action === 'create' && live) {
      return refuse('skill_exists', `Skill "${name}" already exists; use action: 'edit' or 'patch'.`)
    }
    if (action !== 'create' && !live) return refuse('skill_not_found', `No skill named "${name}".`)

    // Three outcomes meet here: null deletes the skill, a string becomes its new text, and a
    // Refusal is returned by the next line before the store is touched.
    const content = action === 'delete' ? null : this.#write(change, request, live)
    if (content !== null && typeof content !== 'string') return content
    const result = agentSkillStore.changeSkill({ ...change, action, content })
    if (result.ok) {
      const { historyVersion, changelogId } = result
      return { ok: true, action, skill: name, historyVersion, changelogId }
    }
    return { ...result, error: action === 'delete' && result.error === 'write_failed' ? 'delete_failed' : result.error }
  }

  /** The new text of the skill, if it may stand there. */
  #write(change: LoggedChange, request: SkillManageRequest, live: AgentSkillRecord | null): string | Refusal {
    // For a patch this is the whole skill with the replacement made, so the scan below also sees a
    // pattern that the new piece forms together with the text around it.
    const text = writeText(request, live)
    if (typeof text !== 'string') return text
    const prevContent = live?.content ?? null
    const scan = validateSkillWrite({ skillName: request.name, newContent: text, prevContent })
    if (!scan.ok) return this.#block(change, scan, prevContent)
    // Marked after the scan, so the added header lines do not count towards the size. A new skill
    // is not marked, so unless its own header says "origin: evolved" the user can replace it
    // without being asked.
    const marked = live ? this.#markEvolved(text) : text
    const header = splitSkill(marked)?.fields
    // The marked text is read back. For an existing skill it is not enough that the header can be
    // split: if the origin does not come out as evolved, the user would later get no warning, so
    // the text is refused.
    const isReadable = header !== undefined && (!live || header.origin === 'evolved')
    return isReadable ? marked : refuse('invalid_content', 'The front matter is not valid YAML.')
  }

  /** By this the user is warned before they replace what the agent has improved. */
  #markEvolved(text: string): string {
    const marked = setSkillFrontmatterField(text, 'origin', 'evolved')
    return setSkillFrontmatterField(marked, 'evolvedAt', this.#dependencies.now())
  }

  #block(
    change: LoggedChange,
    { rule, message }: { rule: SkillScanRule; message: string },
    liveContent: string | null,
  ) {
    // liveContent is null when the name itself was refused, because no skill had been looked up by
    // then.
    this.#dependencies.agentSkillStore.logBlockedChange(change, rule, liveContent)
    return refuse('skill_security_scan_failed', `${rule}: ${message}`)
  }
}

type LoggedChange = Pick<SkillChangelogEntry, 'agentId' | 'runId' | 'skill' | 'rationale'>

/**
 * Deletions do not come here. Only missing content is refused for create and edit, while an empty
 * string counts as the whole file.
 */
function writeText(request: SkillManageRequest, live: AgentSkillRecord | null): string | Refusal {
  if (request.action !== 'patch') {
    return request.content ?? refuse('content_required', `action: '${request.action}' needs the whole file as content.`)
  }
  // A missing old_string becomes empty and is refused as too short. A missing new_string removes
  // the text that was found.
  const { old_string = '', new_string = '' } = request
  if (old_string.length < MIN_PATCH_TARGET_LENGTH) {
    const detail = `old_string must be at least ${MIN_PATCH_TARGET_LENGTH} characters to avoid collisions.`
    return refuse('patch_target_too_short', detail)
  }
  // live is set here, because #change has already refused a patch of a skill that does not exist.
  const patched = locatePatchTarget(live!.content, old_string, new_string)
  if (patched.ok) return patched.result
  return patched.error === 'ambiguous'
    ? refuse('patch_target_ambiguous', 'old_string matched multiple locations; tighten it.')
    : refuse('patch_target_not_found', 'old_string did not match live content (exact or whitespace-tolerant).')
}

function refuse(error: string, detail: string): Refusal {
  return { ok: false, error, detail }
}
