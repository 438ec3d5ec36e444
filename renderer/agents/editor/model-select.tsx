/*
 * Draws the model menu of the agent editor. The groups are built from local models, custom APIs
 * and accounts, the selected value comes from the draft or else from the agent, and a choice is
 * written to the draft.
 */
import { useMemo } from 'react'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { SelectField } from '../../kit/index.ts'
import { useCliAccounts, useLocalModels } from '../../stores.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { brandModel } from '../provider/agent-provider.ts'
import { findUnlisted, groupModels, runsOnKey, SHOWN_WITHOUT_MODEL } from './model-options.ts'

export function ModelSelect({ agent }: { agent: AgentStatusRow }) {
  const { useDrafts } = useAgentsPage()
  // An agent without a model shows the default here, but nothing is written to the draft until the
  // user chooses.
  const stored = agent.model || SHOWN_WITHOUT_MODEL
  const chosen = useDrafts(({ drafts }) => drafts[agent.id]?.model)
  const customApis = useDrafts((state) => state.customApis)
  const localModels = useLocalModels((state) => state.localModels)
  const accounts = useCliAccounts((state) => state.accounts)
  const groups = useMemo(() => groupModels(localModels, customApis, accounts), [localModels, customApis, accounts])
  const onKey = runsOnKey(agent, groups)
  // The empty value selects the extra "(your API key)" option. Choosing it again puts '' into the
  // draft, which `||` treats as no choice, so the agent's own state decides once more.
  // `findUnlisted` gets `stored` instead of '', or the list would gain an option without an id.
  const model = chosen || (onKey ? '' : stored)
  return (
    <SelectField
      look="bar"
      label="Model"
      value={model}
      onChange={(event) => useDrafts.getState().edit(agent.id, { model: event.target.value })}
    >
      {onKey && <option value="">{brandModel(stored)} (your API key)</option>}
      {findUnlisted(groups, [stored, model || stored]).map(({ id, label }) => (
        <option key={id} value={id}>
          {label}
        </option>
      ))}
      {groups.map(({ label, models }) => (
        <optgroup key={label} label={label}>
          {models.map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </optgroup>
      ))}
    </SelectField>
  )
}
