import { useMemo } from 'react'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { SelectField } from '../../kit/index.ts'
import { useCliAccounts, useLocalModels } from '../../stores.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { findUnlisted, groupModels, SHOWN_WITHOUT_MODEL } from './model-options.ts'

export function ModelSelect({ agent }: { agent: AgentStatusRow }) {
  const { useDrafts } = useAgentsPage()
  const model = useDrafts(({ drafts }) => drafts[agent.id]?.model) ?? (agent.model || SHOWN_WITHOUT_MODEL)
  const customApis = useDrafts((state) => state.customApis)
  const localModels = useLocalModels((state) => state.localModels)
  const accounts = useCliAccounts((state) => state.accounts)
  const groups = useMemo(() => groupModels(localModels, customApis, accounts), [localModels, customApis, accounts])
  const unlisted = findUnlisted(groups, model)
  return (
    <SelectField
      look="bar"
      label="Model"
      value={model}
      onChange={(event) => useDrafts.getState().edit(agent.id, { model: event.target.value })}
    >
      {unlisted && <option value={unlisted.id}>{unlisted.label}</option>}
      {groups.map(({ label, models }) => (
        <optgroup key={label} label={label}>
          {models.map(({ id, label }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: several endpoints may serve the same model.
            <option key={`${id} ${index}`} value={id}>
              {label}
            </option>
          ))}
        </optgroup>
      ))}
    </SelectField>
  )
}
