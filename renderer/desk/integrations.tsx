/*
 * Lets the user add integrations by name and type and look through them as cards that expand.
 * `Integrations` owns the list, the draft of the form and the id of the expanded card, and changes
 * the list only by setting a new array. `IntegrationCard` keeps no state: it shows what it gets
 * and reports presses through callbacks that the page has bound to its integration. `BrandIcon`
 * looks up a picture for the type and falls back to a plain icon.
 */
import { useState } from 'react'
import { useConnectorIconSource } from '../connectors/icons/use-connector-icon-source.ts'
import {
  Button,
  Card,
  EmptyState,
  Field,
  icons,
  LogoOrLetter,
  Note,
  OneLine,
  ScrollArea,
  SecretField,
  SelectField,
  StatusDot,
  Switch,
} from '../kit/index.ts'
import './desk.css'

/**
 * The names serve as option texts, as stored values and as keys of the icon map, so a renamed type
 * must be renamed there too. `CRM` has no entry in the map.
 */
const TYPE_OPTIONS = ['Email', 'Chat', 'Docs', 'Code', 'CRM', 'Spreadsheet']
/** Each type shows the mark of a service of its kind. */
const TYPE_ICON_MAP: Record<string, string | undefined> = {
  Email: 'gmail',
  Chat: 'slack',
  Docs: 'notion',
  Code: 'github',
  Spreadsheet: 'gdocs',
}

type Integration = {
  id: string
  name: string
  type: string
  connected: boolean
  uses: number
  /**
   * With `null`, the details show no warning.
   */
  lastError: string | null
  /**
   * `time` is shown as it stands. Together with `action` it makes the React key, so no two entries
   * of one list may share both.
   */
  recentUsage: { action: string; time: string }[]
  agentAccess: { id: string; name: string; enabled: boolean }[]
}
/**
 * All fields are strings from the start, which keeps the inputs controlled.
 */
type Draft = { name: string; type: string; apiKey: string }

/**
 * The options are a fixed list that isn't empty, hence the `!`. One object can serve for every
 * reset, because edits copy the draft and never write into it.
 */
const EMPTY: Draft = { name: '', type: TYPE_OPTIONS[0]!, apiKey: '' }

/** A list of integrations, for as long as the page is open. */
export function Integrations() {
  const [integrations, setIntegrations] = useState<Integration[]>([])
  // One id for the whole page, so expanding a card closes the one that was open.
  const [expandedId, setExpandedId] = useState<string | null>(null)
  const [isAdding, setAdding] = useState(false)
  const [draft, setDraft] = useState(EMPTY)
  const add = () => {
    // The name is stored without outer spaces: "  Team mail " becomes "Team mail", and spaces
    // alone count as no name.
    const name = draft.name.trim()
    if (!name) return
    // Made anew on each call, so no two integrations share their arrays.
    const unused = { connected: false, uses: 0, lastError: null, recentUsage: [], agentAccess: [] }
    // The id is the time in milliseconds with an `i` before it. It is the React key of the card,
    // and both expanding and agent access go by it.
    setIntegrations([...integrations, { id: `i${Date.now()}`, name, type: draft.type, ...unused }])
    // Adding clears the form for the next time. Cancel only hides it, so what was typed is there
    // again when it opens.
    setDraft(EMPTY)
    setAdding(false)
  }
  const toggleAgentAccess = (integration: Integration, agentId: string) => {
    // Copies the pressed agent with its switch turned and keeps the other objects. With agents a
    // (on) and b (off), pressing b leaves a alone and gives b as on.
    const agentAccess = integration.agentAccess.map((agent) =>
      agent.id === agentId ? { ...agent, enabled: !agent.enabled } : agent,
    )
    // Puts the new access into the one integration with this id; the rest keep their place and
    // identity.
    setIntegrations(integrations.map((one) => (one.id === integration.id ? { ...one, agentAccess } : one)))
  }
  return (
    <ScrollArea className="desk-content">
      <header>
        <h2>Integrations</h2>
        <Button
          kind={isAdding ? 'secondary' : 'accent'}
          icon={isAdding ? icons.close : icons.add}
          onClick={() => setAdding(!isAdding)}
        >
          {isAdding ? 'Cancel' : 'Add Integration'}
        </Button>
      </header>
      {isAdding && (
        <div className="desk-form">
          <Field
            label="Name"
            placeholder="Integration name"
            value={draft.name}
            onChange={(event) => setDraft({ ...draft, name: event.target.value })}
          />
          <SelectField
            label="Type"
            value={draft.type}
            onChange={(event) => setDraft({ ...draft, type: event.target.value })}
          >
            {TYPE_OPTIONS.map((type) => (
              <option key={type}>{type}</option>
            ))}
          </SelectField>
          <SecretField
            label="API Key"
            placeholder="sk-..."
            value={draft.apiKey}
            onChange={(event) => setDraft({ ...draft, apiKey: event.target.value })}
          />
          <div>
            <Button kind="accent" disabled={!draft.name.trim()} onClick={add}>
              Add
            </Button>
          </div>
        </div>
      )}
      {integrations.length === 0 && !isAdding && <EmptyState icon={icons.plugs} title="No integrations configured" />}
      <div className="desk-grid">
        {integrations.map((integration) => (
          <IntegrationCard
            key={integration.id}
            integration={integration}
            isExpanded={expandedId === integration.id}
            onToggle={() => setExpandedId(expandedId === integration.id ? null : integration.id)}
            onToggleAgent={(agentId) => toggleAgentAccess(integration, agentId)}
          />
        ))}
      </div>
    </ScrollArea>
  )
}

type IntegrationCardProps = {
  integration: Integration
  isExpanded: boolean
  /**
   * Takes no argument, since the page has already bound it to the id. Pressing the head of an
   * expanded card sets the expanded id back to `null`.
   */
  onToggle: () => void
  onToggleAgent: (agentId: string) => void
}

function IntegrationCard({ integration, isExpanded, onToggle, onToggleAgent }: IntegrationCardProps) {
  const { name, type, connected, uses, lastError, recentUsage, agentAccess } = integration
  return (
    <div data-expanded={isExpanded}>
      <Card>
        <button type="button" className="desk-card-head" aria-expanded={isExpanded} onClick={onToggle}>
          <BrandIcon type={type} />
          <b>
            <OneLine>{name}</OneLine>
          </b>
          <span>
            <StatusDot state={connected ? 'complete' : 'error'} /> {connected ? 'Connected' : 'Disconnected'}
          </span>
          <span>{uses} uses</span>
        </button>
        {isExpanded && (
          <div className="desk-details">
            {lastError && <Note tone="warn">{lastError}</Note>}
            <section>
              <h3>Agent Access</h3>
              {agentAccess.length === 0 && <i>No agents configured</i>}
              {agentAccess.map((agent) => (
                <p key={agent.id}>
                  {agent.name}
                  <Switch label={agent.name} checked={agent.enabled} onChange={() => onToggleAgent(agent.id)} />
                </p>
              ))}
            </section>
            <section>
              <h3>Recent Usage</h3>
              {recentUsage.length === 0 && <i>No usage recorded</i>}
              {recentUsage.map(({ action, time }) => (
                <p key={time + action}>
                  {action} <small>{time}</small>
                </p>
              ))}
            </section>
          </div>
        )}
      </Card>
    </div>
  )
}

function BrandIcon({ type }: { type: string }) {
  // A hook has to run on every render, so a type without a mark passes an empty name instead of
  // skipping the call.
  const source = useConnectorIconSource(TYPE_ICON_MAP[type] ?? '')
  // The database icon stands in as long as there is no source.
  return source ? <LogoOrLetter pictures={[source]} name={type} size={14} /> : <icons.database size={14} />
}
