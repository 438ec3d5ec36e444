/**
 * What the user and imports do to an agent's skills. Everything can be undone, and what the agent itself has improved is
 * replaced only after the user was asked.
 */
import { randomUUID } from 'node:crypto'
import type {
  AgentSkillRecord,
  GuardedWriteResult,
  SkillRollbackResult,
  SkillWriteSource,
} from '../../../../window-bridge/agent-skills.ts'
import { withoutEnding } from '../markdown-files.ts'
import type { AgentSkillStore } from './agent-skill-store.ts'

/**
 * Five minutes. #askToConfirm adds this to the clock's time, and #takeConfirmation still accepts
 * the token at exactly that sum, so it lapses one millisecond later.
 */
const CONFIRMATION_TIMEOUT_MS = 300_000

/**
 * The outer key is where the write comes from, the inner key what it does to the skill that stands
 * there. The chosen text goes into the changelog as the rationale.
 */
const RATIONALES = {
  'user-edit': {
    create: 'user-edit-create',
    overwrite: 'user-edit',
    overwriteEvolved: 'user-edit-overwriting-evolved',
  },
  'github-reimport': {
    create: 'github-reimport-create',
    overwrite: 'github-reimport-overwriting-imported',
    overwriteEvolved: 'github-reimport-overwriting-evolved',
  },
}

export type GuardedWriteRequest = {
  agentId: string
  name: string
  content: string
  source?: SkillWriteSource | undefined
  /** Of an earlier answer to the same write. */
  confirmationToken?: string | undefined
}

/**
 * What a token is bound to. The name is kept as the request wrote it, so the repeated write must
 * spell it the same way: a token for "Deploy" does not serve "deploy".
 */
type Confirmation = { agentId: string; skillName: string; expiresAt: number }

type Dependencies = { agentSkillStore: AgentSkillStore; now: () => number }

export class GuardedSkillWrites {
  readonly #dependencies: Dependencies
  /** By their tokens. */
  readonly #confirmations = new Map<string, Confirmation>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * A write to an evolved skill takes two calls. The first changes nothing and returns a token,
   * and the second sends the same write with that token.
   */
  async guardedWrite(request: GuardedWriteRequest): Promise<GuardedWriteResult> {
    const { agentId, name, content } = request
    if (!agentId || !name || typeof content !== 'string') {
      return { ok: false, error: 'invalid_input', detail: 'agentId, name, and content are required' }
    }
    const { agentSkillStore } = this.#dependencies
    // Looking up the skill, checking its origin and changing it share one lock, so a run cannot
    // improve the skill between the check and the write.
    return agentSkillStore.whileLocked(agentId, () => {
      const existing = agentSkillStore.getAgentSkill(agentId, withoutEnding(name))
      const isEvolved = existing?.origin === 'evolved'
      // The token is looked at only when the skill is evolved. With any other skill the write goes
      // ahead and a token sent along stays unused.
      if (isEvolved && !this.#takeConfirmation(request)) return this.#askToConfirm(request, existing)

      // A missing source counts as the user's own edit.
      const rationales = RATIONALES[request.source === 'github-reimport' ? 'github-reimport' : 'user-edit']
      const change = agentSkillStore.changeSkill({
        agentId,
        skill: name,
        content,
        runId: null,
        action: existing ? 'edit' : 'create',
        rationale: rationales[existing ? (isEvolved ? 'overwriteEvolved' : 'overwrite') : 'create'],
      })
      return change.ok ? { ok: true, skill: change.skill } : change
    })
  }

  async rollbackSkill(agentId: string, skill: string, version: number): Promise<SkillRollbackResult> {
    const { agentSkillStore } = this.#dependencies
    return agentSkillStore.whileLocked(agentId, () => {
      const content = agentSkillStore.readHistoryVersion(agentId, skill, version)
      // This must come before the change, because changeSkill is given null as content where a
      // skill is to be deleted.
      if (content === null) return { ok: false, error: 'history_version_not_found' }
      // Going back is a change like the others: the text that stands there now is copied to the
      // history first, so a rollback can itself be rolled back. No confirmation is asked for, even
      // if that text is evolved.
      const change = agentSkillStore.changeSkill({
        agentId,
        skill,
        content,
        runId: null,
        action: 'rollback',
        rationale: 'user-rollback',
      })
      if (change.ok) {
        const { historyVersion, changelogId } = change
        return { ok: true, rolledBackToVersion: version, newHistoryVersion: historyVersion, changelogId }
      }
      return { ...change, error: change.error === 'write_failed' ? 'rollback_write_failed' : change.error }
    })
  }

  #askToConfirm({ agentId, name }: GuardedWriteRequest, { evolvedAt, version }: AgentSkillRecord): GuardedWriteResult {
    const confirmationToken = randomUUID()
    const expiresAt = this.#dependencies.now() + CONFIRMATION_TIMEOUT_MS
    this.#confirmations.set(confirmationToken, { agentId, skillName: name, expiresAt })
    return {
      ok: false,
      needsConfirmation: true,
      existingOrigin: 'evolved',
      evolvedAt: evolvedAt ?? null,
      existingVersion: version ?? null,
      confirmationToken,
    }
  }

  /** A token is used up by being shown, also for another skill or too late. */
  #takeConfirmation({ agentId, name, confirmationToken = '' }: GuardedWriteRequest): boolean {
    const confirmation = this.#confirmations.get(confirmationToken)
    this.#confirmations.delete(confirmationToken)
    return (
      confirmation !== undefined &&
      confirmation.expiresAt >= this.#dependencies.now() &&
      confirmation.agentId === agentId &&
      confirmation.skillName === name
    )
  }
}
