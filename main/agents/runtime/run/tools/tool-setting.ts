/** What the tools of a run have at hand beside their arguments. */
import { join } from 'node:path'
import type { ScopeInstance } from '../../../../../window-bridge/memory.ts'
import { accessibleScopes } from '../../../../memory/agents/index.ts'
import type { AgentParts } from '../agent-parts.ts'
import type { AgentRun } from '../agent-run.ts'
import type { ApprovalSubject } from '../approvals.ts'
import { ReviewSubmission } from '../review-submission.ts'
import { resolveAgentWorkingDir } from './agent-working-dir.ts'
import { RunTools } from './run-tools.ts'

export class ToolSetting {
  readonly run: AgentRun
  readonly parts: AgentParts
  readonly reviews: ReviewSubmission
  readonly tools: RunTools

  constructor(run: AgentRun, parts: AgentParts) {
    this.run = run
    this.parts = parts
    this.reviews = new ReviewSubmission(run, parts)
    this.tools = new RunTools(this)
  }

  /** The agent's own folder for its work. */
  get workspaceDir(): string {
    return join(this.parts.agent.agentDir, 'workspace')
  }

  /** Where relative paths begin. Files and commands stay within it. */
  get currentCwd(): string {
    const { agent, services } = this.parts
    return resolveAgentWorkingDir(agent.config, this.workspaceDir, services.log)
  }

  /** Answers why the agent may not, or null. */
  requestApproval(subject: ApprovalSubject): Promise<string | null> {
    return this.parts.approvals.requestApproval(subject, this.run.signal)
  }

  /** The memories that the agent may read and write. */
  getAccessibleScopes(): ScopeInstance[] {
    return accessibleScopes(this.parts.agent.config)
  }

  isScopeAccessible(scope: string, scopeId: string): boolean {
    return this.getAccessibleScopes().some((place) => place.scope === scope && place.scopeId === scopeId)
  }

  /** Stands in the traces of what the agent does on the desktop and in browsers. */
  getAutomationTraceOwner() {
    const { id, name } = this.parts.agent.config
    return { ownerKind: 'agent' as const, agentId: id, agentName: name }
  }
}
