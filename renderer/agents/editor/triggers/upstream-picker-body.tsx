/*
 * Shows the agents after which this one runs as chips that can be removed, with a pop-up to add
 * more. The chosen ids live in the parent's value; adding and removing both go through one
 * function, which hands up a new list. Loops are worked out again at each render and shown as a
 * warning that blocks nothing. Agents that wake this one through the chart are listed below, apart
 * from the chosen ones.
 */
import { useState } from 'react'
import { Button, Chip, icons, ListRow, Note, Popover, SearchField, usePopUp } from '../../../kit/index.ts'
import { AgentAvatar } from '../../../org/index.ts'
import type { HierarchyReport, HierarchyReportSource } from './hierarchy-reports.ts'
import { HierarchyReportsSection } from './hierarchy-reports-section.tsx'
import type { FrequencyValue } from './run-triggers.ts'

export type OfferedAgent = { id: string; name: string }

export type UpstreamPickerProps = {
  value: FrequencyValue
  onChange: (value: FrequencyValue) => void
  /** The others of the same organisation. */
  sameOrgAgents: OfferedAgent[]
  /** The loop that there would be if the agent woke after this one too. */
  wouldCycle: (upstreamAgentId: string) => string[] | null
  hierarchyReports: HierarchyReport[]
  hierarchyReportSource: HierarchyReportSource
}

/**
 * How many characters of an id are shown where no name is known.
 */
const ID_START = 6

/** After which other agents this one runs. */
export function UpstreamPickerBody(props: UpstreamPickerProps) {
  const { value, onChange, sameOrgAgents, wouldCycle, hierarchyReports, hierarchyReportSource } = props
  const { upstreamAgentIds: chosen } = value
  // Sets the mode with the list, so that a value that came with another mode is brought into line.
  // The rest of the value, such as the schedule, is kept.
  const choose = (upstreamAgentIds: string[]) => onChange({ ...value, mode: 'on_agent_done', upstreamAgentIds })
  // Undefined for an id that is not among the offered agents; both users of it then fall back to
  // the start of the id.
  const nameOf = (agentId: string) => sameOrgAgents.find(({ id }) => id === agentId)?.name
  // One entry for each chosen agent that closes a loop; the others give an empty list, which
  // `flatMap` drops. With a path of a, b, a and the names Ann and Bob the text is "Ann → Bob →
  // Ann"; a nameless "agent-42" would show as "agent-".
  const loops = chosen.flatMap((agentId) => {
    const path = wouldCycle(agentId)
    return path ? [{ agentId, path: path.map((id) => nameOf(id) ?? id.slice(0, ID_START)).join(' → ') }] : []
  })
  return (
    <div className="upstream-picker">
      <p>Wake this agent when any of these finish:</p>
      <div className="upstream-chips">
        {chosen.map((agentId) => (
          <UpstreamAgentChip
            key={agentId}
            agentId={agentId}
            agentName={nameOf(agentId) ?? `(unknown: ${agentId.slice(0, ID_START)})`}
            onRemove={() => choose(chosen.filter((id) => id !== agentId))}
          />
        ))}
        {chosen.length === 0 && <span>No upstream agents yet. Click + Add to pick one.</span>}
        <AddUpstream offered={sameOrgAgents} chosen={chosen} onAdd={(agentId) => choose([...chosen, agentId])} />
      </div>
      {loops.length > 0 && (
        <Note tone="warn" icon={icons.warning}>
          This creates a loop:
          {loops.map(({ agentId, path }) => (
            <code key={agentId}>{path}</code>
          ))}
          You can save anyway — runtime depth cap (5) will eventually stop it.
        </Note>
      )}
      {hierarchyReports.length > 0 && (
        <HierarchyReportsSection reports={hierarchyReports} source={hierarchyReportSource} />
      )}
      {chosen.length === 0 && hierarchyReports.length === 0 && (
        <Note>
          Place this agent on the org board (or add manual triggers above) to wire up auto-completion triggers.
        </Note>
      )}
    </div>
  )
}

type ChipProps = { agentId: string; agentName: string; onRemove: () => void }

function UpstreamAgentChip({ agentId, agentName, onRemove }: ChipProps) {
  return (
    <Chip
      name={agentName}
      picture={<AgentAvatar agentId={agentId} agentName={agentName} size={16} />}
      onRemove={onRemove}
    />
  )
}

type AddUpstreamProps = { offered: OfferedAgent[]; chosen: string[]; onAdd: (agentId: string) => void }

function AddUpstream({ offered, chosen, onAdd }: AddUpstreamProps) {
  const { trigger, popUp } = usePopUp('dialog')
  // Leaves out what is chosen, so that an agent cannot be picked twice and the ids stay unique as
  // keys of the chips.
  const available = offered.filter(({ id }) => !chosen.includes(id))
  const add = (agentId: string) => {
    // Closes after one pick; for a second agent the pop-up is opened again.
    popUp.onClose()
    onAdd(agentId)
  }
  return (
    <>
      <Button size="small" icon={icons.add} {...trigger}>
        Add
      </Button>
      <Popover
        {...popUp}
        label="Add an upstream agent"
        width={260}
        maxHeight={300}
        place={{ side: 'below', align: 'start', gap: 4 }}
      >
        <AvailableAgents
          available={available}
          none={offered.length === 0 ? 'No same-org agents available.' : 'All same-org agents are already selected.'}
          onAdd={add}
        />
      </Popover>
    </>
  )
}

/**
 * `none` says why nothing is offered. The caller words it, since the list alone does not tell an
 * organisation without other agents from one whose agents are all chosen.
 */
type AvailableAgentsProps = { available: OfferedAgent[]; none: string; onAdd: (agentId: string) => void }

function AvailableAgents({ available, none, onAdd }: AvailableAgentsProps) {
  const [search, setSearch] = useState('')
  // Spaces alone count as no search. The empty text is contained in every name, so the whole list
  // shows; if that is empty too, nothing was available, and `none` is the right message instead of
  // "No matches."
  const wanted = search.trim().toLowerCase()
  const shown = available.filter(({ name }) => name.toLowerCase().includes(wanted))
  return (
    <div className="upstream-offer">
      <SearchField value={search} onChange={setSearch} placeholder="Search agents…" autoFocus />
      {shown.map(({ id, name }) => (
        <ListRow
          key={id}
          picture={<AgentAvatar agentId={id} agentName={name} size={20} />}
          title={name}
          onOpen={() => onAdd(id)}
        />
      ))}
      {shown.length === 0 && <p>{wanted ? 'No matches.' : none}</p>}
    </div>
  )
}
