/*
 * Draws the select stage: search box, warnings, agents and destination. A blank search shows a
 * tree of folders, other text a flat list of matches, and both end in the same rows. Team, folders
 * and departments are fixed on usePicker, while selection, search and destination are state that
 * the inputs write back through actions or setState. Components subscribe to narrow values, so
 * ticking one agent does not redraw every row.
 */
import { memo, useDeferredValue, useMemo } from 'react'
import type { DiscoveredAgent } from '../../../window-bridge/github-imports.ts'
import { cutText } from '../../cut-text.ts'
import {
  Badge,
  Button,
  Checkbox,
  Field,
  IconButton,
  icons,
  Note,
  OneLine,
  SearchField,
  SelectField,
} from '../../kit/index.ts'
import { counted } from '../../org/counted.ts'
import {
  DEST_CREATE_FROM_FOLDERS,
  DEST_CREATE_NAMED,
  folderLabel,
  matchingAgents,
  SMART_PRESELECT_THRESHOLD,
  type TeamPicker,
} from './team-picker.ts'

const DESCRIPTION_TRUNCATE_CHARS = 120

export function SelectStage({ usePicker }: { usePicker: TeamPicker }) {
  const { agents, warnings } = usePicker.team
  const search = usePicker((state) => state.search)
  // A boolean, so the stage redraws when the first agent is chosen or the last one dropped, not at
  // each tick.
  const hasSelected = usePicker(({ selected }) => selected.size > 0)
  // selectAll takes every agent of the team, whatever the search shows, and searching leaves the
  // selection as it is.
  const { selectAll, deselectAll } = usePicker.getState()
  return (
    <div className="team-select">
      <div className="team-search">
        <SearchField
          value={search}
          onChange={(search) => usePicker.setState({ search })}
          placeholder="Search agents…"
          autoFocus
        />
        {agents.length > SMART_PRESELECT_THRESHOLD && !hasSelected && (
          <Button onClick={selectAll}>Select all ({agents.length})</Button>
        )}
        {hasSelected && <Button onClick={deselectAll}>Deselect all</Button>}
      </div>
      {warnings.length > 0 && (
        <Note tone="caution">
          <OneLine>{warnings.join(' · ')}</OneLine>
        </Note>
      )}
      <div className="team-agents">
        {search.trim() ? <Found usePicker={usePicker} /> : <Tree usePicker={usePicker} />}
      </div>
      <DestinationPicker usePicker={usePicker} />
    </div>
  )
}

/** Thousands of rows are drawn when there is time between two keys. */
function Found({ usePicker }: { usePicker: TeamPicker }) {
  const typed = usePicker((state) => state.search)
  // The box follows each key at once while this value lags behind. In the urgent redraw it is
  // unchanged, so useMemo returns the same array and the memoised AgentRows skips its rows.
  const search = useDeferredValue(typed)
  const found = useMemo(() => matchingAgents(usePicker.team.agents, search), [usePicker, search])
  // Quotes the deferred text, so the message fits the list that was really searched.
  if (found.length === 0) return <p>No agents match "{search}"</p>
  return <AgentRows agents={found} usePicker={usePicker} showFolderChip />
}

function Tree({ usePicker }: { usePicker: TeamPicker }) {
  // Keeps the order of the map, which groupByFolder has already sorted.
  return [...usePicker.folders].map(([folder, agents]) => (
    <Folder key={folder} folder={folder} agents={agents} usePicker={usePicker} />
  ))
}

type FolderProps = { folder: string; agents: DiscoveredAgent[]; usePicker: TeamPicker }

function Folder({ folder, agents, usePicker }: FolderProps) {
  const isCollapsed = usePicker(({ collapsed }) => collapsed.has(folder))
  // Returns a number, so a tick in another folder leaves this one alone. The filtered array itself
  // would be a new value each time.
  const count = usePicker(({ selected }) => agents.filter(({ id }) => selected.has(id)).length)
  const { toggleFolderCollapsed, setFolderSelection } = usePicker.getState()
  const label = folderLabel(folder)
  // Grouping makes no empty folders, so zero of zero cannot pass for a whole one. With 2 of 5
  // chosen the button still selects, adding the other three.
  const isWhole = count === agents.length
  return (
    <section>
      <header>
        <IconButton
          place="row"
          icon={isCollapsed ? icons.closed : icons.opened}
          label={`${isCollapsed ? 'Expand' : 'Collapse'} ${label}`}
          aria-expanded={!isCollapsed}
          onClick={() => toggleFolderCollapsed(folder)}
        />
        <strong>{label}</strong>
        <small>
          ({count} of {agents.length} selected)
        </small>
        <Button kind="text" onClick={() => setFolderSelection(folder, !isWhole)}>
          {isWhole ? 'Deselect all' : 'Select all'}
        </Button>
      </header>
      {!isCollapsed && <AgentRows agents={agents} usePicker={usePicker} />}
    </section>
  )
}

type AgentRowsProps = { agents: DiscoveredAgent[]; usePicker: TeamPicker; showFolderChip?: boolean }

/**
 * The memo works because both callers pass stable arrays, one from useMemo and one from the
 * folders map. Selection is not a prop, as each row reads its own.
 */
const AgentRows = memo(({ agents, usePicker, showFolderChip = false }: AgentRowsProps) =>
  agents.map((agent) => (
    <AgentRow key={agent.id} agent={agent} usePicker={usePicker} showFolderChip={showFolderChip} />
  )),
)

type AgentRowProps = { agent: DiscoveredAgent; usePicker: TeamPicker; showFolderChip: boolean }

function AgentRow({ agent, usePicker, showFolderChip }: AgentRowProps) {
  const { id, name, description = '', folder, color, emoji, skills = [] } = agent
  // Only a row whose answer changes is redrawn by a tick.
  const checked = usePicker(({ selected }) => selected.has(id))
  const isLong = description.length > DESCRIPTION_TRUNCATE_CHARS
  // A description of 120 characters stays whole. A longer one is cut with the limit 119, which
  // leaves room for the ellipsis, and the full text becomes the tooltip.
  const shown = isLong ? `${cutText(description, DESCRIPTION_TRUNCATE_CHARS - 1).trimEnd()}…` : description
  return (
    <div className="team-agent" title={isLong ? description : undefined}>
      <Checkbox
        checked={checked}
        onChange={() => usePicker.getState().toggleAgent(id)}
        label={
          <>
            {/* A repository could bring a picture from outside with any other property. */}
            <i style={{ backgroundColor: color?.startsWith('#') ? color : undefined }}>{emoji}</i>
            <span>
              <span>
                <strong>{name}</strong>
                {showFolderChip && folder && (
                  <Badge>
                    <OneLine>{folder}</OneLine>
                  </Badge>
                )}
                {skills.length > 0 && <Badge>{counted(skills.length, 'skill')}</Badge>}
              </span>
              {shown && <small>{shown}</small>}
            </span>
          </>
        }
      />
    </div>
  )
}

/**
 * One string holds the choice: a department's id or one of the two create constants. A name typed
 * for a new department stays in the store when another destination is picked, and is there again
 * on return.
 */
function DestinationPicker({ usePicker }: { usePicker: TeamPicker }) {
  const destination = usePicker((state) => state.destination)
  const newDepartment = usePicker((state) => state.newDepartment)
  return (
    <div className="team-destination">
      <SelectField
        label="Destination"
        aria-label="Destination department"
        value={destination}
        onChange={(event) => usePicker.setState({ destination: event.target.value })}
      >
        {usePicker.departments.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
        <option value={DEST_CREATE_FROM_FOLDERS}>[Create new department from repo folders]</option>
        <option value={DEST_CREATE_NAMED}>[Create new named department…]</option>
      </SelectField>
      {destination === DEST_CREATE_NAMED && (
        <Field
          label="New department name"
          placeholder="New department name"
          value={newDepartment}
          autoFocus
          onChange={(event) => usePicker.setState({ newDepartment: event.target.value })}
        />
      )}
    </div>
  )
}
