/*
 * Draws one plugin as a card and starts its installation or removal. The session store keeps the
 * plugin's state and failure under its id, and the state picks the button; the card itself
 * remembers only whether it is asking for confirmation. Install opens the card and asks first, and
 * the confirmation then hands the plugin to the store. A retry goes to the store at once. Results
 * are not awaited here: they come back as changes in the store.
 */
import { memo, useState } from 'react'
import type { MarketplaceItem } from '../../window-bridge/marketplace.ts'
import { Button, OneLine, Spinner } from '../kit/index.ts'
import { useSessionStore } from '../stores.ts'
import { DoneButton, LikeButton, SourceButton, Working } from './catalog-buttons.tsx'
import { CatalogCard } from './catalog-card.tsx'
import { cutMessage, installTargetOf, metaLine, sourceAddressOf, sourceLabelFor } from './plugin-texts.ts'
import './plugin-card.css'

const MAX_MESSAGE_LENGTH = 200

type PluginCardProps = { plugin: MarketplaceItem; expanded: boolean; onToggleExpand: (id: string) => void }

/** There may be thousands, and a key in the search draws only those anew that change. */
export const PluginCard = memo(function PluginCard({ plugin, expanded, onToggleExpand }: PluginCardProps) {
  const { id, name, description, source, category, tags, repo, version, author } = plugin
  // An id without an entry counts as not installed. The selector picks this plugin's entry alone,
  // so a change to another plugin does not redraw this card.
  const status = useSessionStore((state) => state.marketplacePluginStates[id]) ?? 'not_installed'
  const failure = useSessionStore((state) => state.marketplaceFailures[id])
  const { installMarketplacePlugin, uninstallMarketplacePlugin } = useSessionStore.getState()
  const [isAsking, setAsking] = useState(false)
  // Closing the card withdraws the question, also when another card was opened instead. React
  // draws again at once when state is set during a draw, and by then the condition is false, so
  // this does not loop.
  if (isAsking && !expanded) setAsking(false)
  const toggle = () => onToggleExpand(id)
  const install = () => {
    // Were this left set, the question would be back as soon as the plugin is uninstalled while
    // the card is still open.
    setAsking(false)
    void installMarketplacePlugin(plugin)
  }
  // React draws both changes together. A draw in which the card is asking but not yet expanded
  // would drop the question again, by the check above.
  const ask = () => {
    setAsking(true)
    if (!expanded) toggle()
  }

  // A closed card offers its first two tags to the line and an open one its first six. Fewer are
  // seen when a tag repeats the source or the category. The failure note does not depend on
  // `expanded`, so a closed card shows it too.
  return (
    <CatalogCard
      meta={metaLine(sourceLabelFor(source), category, ...(tags ?? []).slice(0, expanded ? 6 : 2))}
      title={name || 'Unnamed plugin'}
      description={description || 'No description provided.'}
      expanded={expanded}
      dimmed={status === 'installed'}
      busy={status === 'installing'}
      onOpen={toggle}
      action={
        {
          not_installed: (
            <Button size="small" kind="offer" onClick={ask}>
              Install
            </Button>
          ),
          installing: <Working>Installing</Working>,
          installed: (
            <DoneButton
              done="Installed ✓"
              next="Uninstall"
              kind="danger"
              onClick={() => void uninstallMarketplacePlugin(plugin)}
            />
          ),
          failed: (
            <Button size="small" kind="danger" onClick={install}>
              Retry install
            </Button>
          ),
        }[status]
      }
      facts={
        <OneLine>
          {repo || 'unknown/repo'} · v{version || 'n/a'}
        </OneLine>
      }
      buttons={
        <>
          <LikeButton itemId={id} />
          <SourceButton address={sourceAddressOf(plugin)} />
        </>
      }
    >
      {expanded && <div className="plugin-card-author">by {author || 'Unknown'}</div>}
      {isAsking && status === 'not_installed' && (
        <Confirmation plugin={plugin} onConfirm={install} onCancel={() => setAsking(false)} />
      )}
      {failure && (
        <div className="catalog-note" data-failed="true" role="status">
          {cutMessage(failure, MAX_MESSAGE_LENGTH, '…')}
        </div>
      )}
      {expanded && status === 'installing' && (
        <div className="catalog-note">
          <Spinner size={12} /> Installing plugin...
        </div>
      )}
    </CatalogCard>
  )
})

type ConfirmationProps = { plugin: MarketplaceItem; onConfirm: () => void; onCancel: () => void }

/**
 * Takes its words from `installTargetOf`, so the user sees the paths or the command before
 * agreeing. It decides nothing itself: both answers go back to the card.
 */
function Confirmation({ plugin, onConfirm, onCancel }: ConfirmationProps) {
  const { heading, targets, isCommand, note } = installTargetOf(plugin)
  return (
    <div className="plugin-card-confirmation">
      <div className="catalog-caps">{heading}</div>
      <div className="plugin-card-targets" data-command={isCommand}>
        {targets.map((target) => (
          <code key={target}>{target}</code>
        ))}
      </div>
      {note && <div className="catalog-note">{note}</div>}
      <div className="plugin-card-answers">
        <Button size="small" kind="primary" onClick={onConfirm}>
          Confirm install
        </Button>
        <Button size="small" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  )
}
