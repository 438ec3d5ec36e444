import { useMemo } from 'react'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { SelectField } from '../../kit/index.ts'
import { useCliAccounts, useLocalModels } from '../../stores.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { findUnlisted, groupModels, SHOWN_WITHOUT_MODEL } from './model-options.ts'

export function ModelSelect({ agent }: { agent: AgentStatusRow }) {
  const { useDrafts } = useAgentsPage()
  const stored = agent.model || SHOWN_WITHOUT_MODEL
  const model = useDrafts(({ drafts }) => drafts[agent.id]?.model) ?? stored
  const customApis = useDrafts((state) => state.customApis)
  const localModels = useLocalModels((state) => state.localModels)
  const accounts = useCliAccounts((state) => state.accounts)
  const groups = useMemo(() => groupModels(localModels, customApis, accounts), [localModels, customApis, accounts])
  return (
    <SelectField
      look="bar"
      label="Model"
      value={model}
      onChange={(event) => useDrafts.getState().edit(agent.id, { model: event.target.value })}
    >
      {findUnlisted(groups, [stored, model]).map(({ id, label }) => (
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
