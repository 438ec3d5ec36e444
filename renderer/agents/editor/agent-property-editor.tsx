/*
 * Renders the form for an agent's name, prompt, folder, model and schedule. What the user types
 * goes into a draft kept under the agent's id in the page's drafts store, and a field without a
 * draft value shows the stored agent instead. The button at the end calls `saveAgentProperties`
 * with that id, and its busy, saved and error states are read back from the same store.
 */
import { useEffect, useMemo } from 'react'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { Button, Field, icons, Note, TextArea } from '../../kit/index.ts'
import { useCliAccounts } from '../../stores.ts'
import { hasTokenLimit } from '../agent-health.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { mergeRoleAndGoal } from './agent-drafts.ts'
import { FrequencySection } from './frequency-section.tsx'
import { ModelSelect } from './model-select.tsx'
import { affordableRuns } from './schedule/affordable-runs.ts'
import { WorkingFolderMenu } from './working-folder-menu.tsx'
import './agent-property-editor.css'

const PROMPT_HINT = 'Describe what the agent should do on each run. Be specific.'

/** What the agent is called, what it does, where, with which model and when. */
export function AgentPropertyEditor({ agent }: { agent: AgentStatusRow }) {
  const { id } = agent
  const { useDrafts } = useAgentsPage()
  // Undefined while the draft has no name. The field falls back with `??`, so a name that the user
  // has emptied stays '' and does not spring back to the stored one.
  const name = useDrafts(({ drafts }) => drafts[id]?.name)
  const prompt = useDrafts(({ drafts }) => drafts[id]?.promptToFollow)
  // Null hides the sentence about the limit. A number is at least 1, so `runs &&` below never
  // meets a 0, which React would print. With 90,000 tokens and a start every six hours, it is 3.
  const runs = useMemo(() => affordableRuns(agent), [agent])
  const { edit, loadCustomApis } = useDrafts.getState()
  // Loads on mount and again whenever the window gets the focus, since keys and sign-ins can
  // change while the user is elsewhere. The cleanup needs the same `load` that was added, or the
  // listener would outlive the editor.
  useEffect(() => {
    const load = () => {
      void loadCustomApis()
      void useCliAccounts.getState().check() // whoever signs in with a terminal comes back to choose a model of their plan
    }
    load()
    addEventListener('focus', load)
    return () => removeEventListener('focus', load)
  }, [loadCustomApis])
  return (
    <section className="agent-editor" aria-label="Properties">
      <Field
        label="Name"
        placeholder="Agent name"
        value={name ?? agent.name}
        onChange={(event) => edit(id, { name: event.target.value })}
      />
      <TextArea
        label="Prompt to follow"
        placeholder={PROMPT_HINT}
        hint={PROMPT_HINT}
        rows={12}
        value={prompt ?? (agent.promptToFollow || mergeRoleAndGoal(agent))}
        onChange={(event) => edit(id, { promptToFollow: event.target.value })}
        bar={
          <>
            <WorkingFolderMenu agent={agent} />
            <ModelSelect agent={agent} />
          </>
        }
      />
      <FrequencySection agent={agent} />
      <p>Runs your own model account — Tarvio doesn't charge for agent runs.</p>
      <p>
        Used today: {agent.tokensToday.toLocaleString()}
        {hasTokenLimit(agent) && ` of ${agent.tokenBudget.toLocaleString()}`} tokens.
        {runs &&
          ` That is enough for about ${runs === 1 ? 'one run' : `${runs} runs`} a day, and its schedule wants more. Ask Tarvio in the chat to raise the limit.`}
      </p>
      <hr />
      <p>This agent can use any connector you've authenticated. Manage them on the global Connectors page.</p>
      <SaveButton agentId={id} />
    </section>
  )
}

/**
 * Looks up its state by agent id, so a save that runs for another agent does not make this button
 * busy. The promise of the save is dropped: the outcome shows through the store's `savedAgents`
 * and `errors`.
 */
function SaveButton({ agentId }: { agentId: string }) {
  const { useDrafts } = useAgentsPage()
  const isSaving = useDrafts(({ savingAgents }) => savingAgents.has(agentId))
  const isSaved = useDrafts(({ savedAgents }) => savedAgents.has(agentId))
  const error = useDrafts(({ errors }) => errors[agentId])
  return (
    <>
      {error && <Note tone="warn">{error}</Note>}
      <Button
        kind={isSaved ? 'success' : 'primary'}
        icon={isSaved ? icons.check : icons.save}
        busy={isSaving && 'Saving…'}
        onClick={() => void useDrafts.getState().saveAgentProperties(agentId)}
      >
        {isSaved ? 'Saved' : 'Save changes'}
      </Button>
    </>
  )
}
