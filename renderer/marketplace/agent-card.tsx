/*
 * Draws one agent of the catalogue as a card and keeps no state of its own: everything that
 * changes comes in through `status` and `connected`. A press on the card and one on its button
 * start the same import through `onImport`, and how it goes comes back as the next `status`.
 * Missing connectors are a warning here; whether they stop the import is decided behind
 * `onImport`.
 */
import { memo } from 'react'
import type { AgentCatalogEntry } from '../../window-bridge/agent-catalog.ts'
import { connectorsMatch } from '../../window-bridge/connector-names.ts'
import { scheduleInWords } from '../agents/editor/schedule/schedule-words.ts'
import { Button, OneLine } from '../kit/index.ts'
import type { AgentImportStatus } from './agent-registry.ts'
import { DoneButton, LikeButton, SourceButton, Working } from './catalog-buttons.tsx'
import { CatalogCard } from './catalog-card.tsx'
import { cutMessage, metaLine } from './plugin-texts.ts'

const MAX_MESSAGE_LENGTH = 120

type AgentCardProps = {
  entry: AgentCatalogEntry
  status: AgentImportStatus
  /** Ids of the services that the user has connected. */
  connected: readonly string[]
  onImport: (entry: AgentCatalogEntry, allowMissingConnectors?: boolean) => void
}

/**
 * A card is drawn again only when one of its props is another object, so `status`, `connected` and
 * `onImport` should stay the same between draws of the list.
 */
export const AgentCard = memo(function AgentCard({ entry, status, connected, onImport }: AgentCardProps) {
  const { id, name, description, author, category, tags, requiredConnectors, recommendedMcps, repoUrl, config } = entry
  // Serves the wording alone: the fact line and the button's title. The note below lists
  // `status.missing` instead, which is what the check of the import answered.
  const unconnected = requiredConnectors.filter((id) => !connected.some((connector) => connectorsMatch(connector, id)))
  // Also true of an agent that is known merely by its name, since `statusOf` calls that imported
  // too.
  const isImported = status.kind === 'imported'
  /** An agent that is there already gets a further copy, whatever it misses. */
  const importIt = () => onImport(entry, isImported)
  // "Import anyway" passes true, which skips the check that led to the note; otherwise the same
  // note would come back.
  return (
    <CatalogCard
      meta={metaLine('Official', category, ...tags.slice(0, 3))}
      title={name}
      verb={isImported ? 'Import again:' : 'Import'}
      description={description}
      dimmed={isImported}
      busy={status.kind === 'validating' || status.kind === 'importing'}
      onOpen={importIt}
      action={<AgentActionButton status={status} allConnected={unconnected.length === 0} onImport={importIt} />}
      facts={
        <>
          <OneLine>by {author}</OneLine>
          {config.schedule && <OneLine>Runs {scheduleInWords(config.schedule)}</OneLine>}
          {recommendedMcps.length > 0 && <OneLine>Uses: {recommendedMcps.join(' · ')}</OneLine>}
          {requiredConnectors.length > 0 && <Connectors required={requiredConnectors} unconnected={unconnected} />}
        </>
      }
      buttons={
        <>
          <LikeButton itemId={id} />
          {repoUrl && <SourceButton address={repoUrl} />}
        </>
      }
    >
      {status.kind === 'needs_connectors' && (
        <div className="catalog-note" data-failed="true" role="status">
          <span className="catalog-caps catalog-failed">Needs: {status.missing.join(', ')}</span>
          <Button size="small" onClick={() => onImport(entry, true)}>
            Import anyway
          </Button>
        </div>
      )}
      {isImported && <div className="catalog-caps">Imported into {status.department}</div>}
      {status.kind === 'error' && (
        <div className="catalog-note" data-failed="true" role="status">
          {cutMessage(status.message, MAX_MESSAGE_LENGTH, '…')}
        </div>
      )}
    </CatalogCard>
  )
})

/**
 * Names either what is missing or, when nothing is, all that is required: of two with one
 * unconnected, just that one is shown. The caller leaves it out when nothing is required.
 */
function Connectors({ required, unconnected }: { required: string[]; unconnected: string[] }) {
  return unconnected.length > 0 ? (
    <div className="catalog-failed">
      <OneLine>Needs: {unconnected.join(' · ')}</OneLine>
    </div>
  ) : (
    <OneLine>Connectors: {required.join(' · ')}</OneLine>
  )
}

type ActionProps = { status: AgentImportStatus; allConnected: boolean; onImport: () => void }

function AgentActionButton({ status, allConnected, onImport }: ActionProps) {
  // During both busy steps a text takes the button's place, so there is nothing to press twice.
  if (status.kind === 'validating') return <Working>Checking</Working>
  if (status.kind === 'importing') return <Working>Importing</Working>
  if (status.kind === 'imported') {
    const title = 'Create another copy of this agent in your active org'
    return <DoneButton done="Imported ✓" next="Import again" title={title} onClick={onImport} />
  }
  // Reached when idle, but also after an error or with connectors missing, so that the import can
  // be tried again.
  return (
    <Button
      size="small"
      kind="offer"
      title={allConnected ? 'Import into your agent dashboard' : 'Some connectors are not connected'}
      onClick={onImport}
    >
      Import
    </Button>
  )
}
