/*
 * Shows the logged skill changes of one agent, taken from the store by the agent's id, with a
 * title, a badge, a reason and an age for each. The panel works out which change is the latest for
 * each stored skill and hands that to the rows, whose rollback buttons depend on it. It also
 * attaches the shared recentChangesPanel ref, through which the overwrite warning scrolls here.
 */
import type { ComponentProps } from 'react'
import type { ListedSkillChange } from '../../../window-bridge/agent-skills.ts'
import { Badge, OneLine, SectionHeading } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import type { AgentRef } from './agent-skills.ts'
import { changedAgo } from './change-ages.ts'
import { RollbackButton } from './rollback-button.tsx'
import { titleOfChange } from './skill-markdown.ts'

type Action = ListedSkillChange['action']

/**
 * The Record type makes the compiler ask for a tone whenever another action is added.
 */
const BADGES: Record<Action, ComponentProps<typeof Badge>['tone']> = {
  create: 'success',
  edit: 'accent',
  patch: 'accent',
  delete: 'error',
  rollback: 'caution',
  'blocked-by-scan': 'refused',
}

/** What the log says of changes that no agent has given a reason for. */
const REASONS: Partial<Record<string, string>> = {
  'user-edit-create': 'Written by you',
  'user-edit': 'Changed by you',
  'user-edit-overwriting-evolved': "Changed by you, over the agent's changes",
  'user-rollback': 'Rolled back by you',
  'github-reimport-create': 'Imported from GitHub',
  'github-reimport-overwriting-imported': 'Imported from GitHub again',
  'github-reimport-overwriting-evolved': "Imported from GitHub again, over the agent's changes",
}

/** What the agent and the user have made of its skills. */
export function RecentChangesPanel({ agent }: { agent: AgentRef }) {
  const { useSkills, recentChangesPanel } = useAgentsPage()
  // Undefined while the store has no entry for the agent: the heading then counts 0, but the "No
  // autonomous skill changes yet" text waits for a list that is really empty.
  const changes = useSkills((state) => state.changes[agent.id])
  const skills = useSkills((state) => state.agentSkills[agent.id])
  const { openEditSkillModal } = useSkills.getState()
  // Blocked changes must not count as the latest, or one of them would take the rollback away from
  // the applied change before it.
  const made = changes?.filter(({ action }) => action !== 'blocked-by-scan') ?? []
  // A Map keeps the last value set for a key, so reversing lets the first change in the list win.
  // This relies on the newest standing first: for a3, b2, a1 the map ends with a → a3 and b → b2.
  const latest = new Map(made.toReversed().map(({ storedName, id }) => [storedName, id]))
  return (
    <section ref={recentChangesPanel} className="agent-skills" aria-label="Recent Changes">
      <SectionHeading
        title={`Recent Changes (${changes?.length ?? 0})`}
        description="Autonomous skill edits made by the agent. The latest change per skill can be rolled back."
      />
      {changes?.length === 0 && <p>No autonomous skill changes yet.</p>}
      {changes?.map((change) => (
        <SkillChange
          key={change.id}
          agentId={agent.id}
          change={change}
          title={titleOfChange(change, skills)}
          isLatest={latest.get(change.storedName) === change.id}
          onOpenSkill={() => void openEditSkillModal(agent, change.storedName)}
        />
      ))}
    </section>
  )
}

type SkillChangeProps = {
  agentId: string
  change: ListedSkillChange
  title: string
  isLatest: boolean
  onOpenSkill: () => void
}

function SkillChange({ agentId, change, title, isLatest, onOpenSkill }: SkillChangeProps) {
  const { skill, action, rationale, scanRule, timestamp, historyVersion } = change
  // A blocked change has no link and no rollback, and names the scan rule if there is one. A
  // deletion also lacks the link, as there is no skill to open, but it keeps its rollback button.
  const isBlocked = action === 'blocked-by-scan'
  return (
    <div className="skill-change">
      <div>
        <div>
          {isBlocked || action === 'delete' ? (
            <OneLine>{title}</OneLine>
          ) : (
            <button type="button" title={`Open ${title}`} onClick={onOpenSkill}>
              <OneLine>{title}</OneLine>
            </button>
          )}
          <Badge tone={BADGES[action]}>{action.toUpperCase()}</Badge>
        </div>
        <OneLine>
          {REASONS[rationale] ?? rationale}
          {isBlocked && scanRule && ` · ${scanRule}`}
        </OneLine>
      </div>
      <time>{changedAgo(timestamp)}</time>
      {!isBlocked && (
        <RollbackButton
          agentId={agentId}
          skill={{ name: skill, title }}
          targetVersion={historyVersion}
          isLatestForSkill={isLatest}
        />
      )}
    </div>
  )
}
