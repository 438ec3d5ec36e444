/*
 * Draws the bar above the list: select all, compose, the actions for what is selected, the agent
 * filter, and the tabs with a count. Selection, threads and mode come from the inbox store of this
 * visit, while the filter lives in the navigation store, which is not bound to the visit. The bar
 * keeps no state of its own; its controls call actions of these stores, and the new state redraws
 * it.
 */
import { Button, Checkbox, IconButton, icons, OneLine, Tabs } from '../kit/index.ts'
import { useNavigationStore } from '../stores.ts'
import { findDeletable } from './inbox.ts'
import { useInbox, useInboxStore, useWritingStore } from './inbox-context.ts'
import { nameOfFilter } from './name-of-filter.ts'
import type { InboxMode } from './threads/delivery-threads.ts'

/**
 * `satisfies` checks the entries without widening them to the checked type. The mode `history` is
 * called Archive for the user.
 */
const TABS = [
  { value: 'inbox', label: 'Inbox', icon: icons.inbox },
  { value: 'sent', label: 'Sent', icon: icons.dispatch },
  { value: 'submissions', label: 'Submissions', icon: icons.inbox },
  { value: 'history', label: 'Archive', icon: icons.archive },
] satisfies { value: InboxMode; label: string; icon: unknown }[]

/** What one thread is called, and several. */
const COUNTED: Record<InboxMode, [string, string]> = {
  inbox: ['delivery', 'deliveries'],
  sent: ['sent message', 'sent'],
  submissions: ['delivery', 'deliveries'],
  history: ['archived thread', 'archived'],
}

export function InboxBar() {
  const mode = useInbox((state) => state.mode)
  const loading = useInbox((state) => state.loading)
  // Counts threads, not deliveries: a thread with three members is one. The numbers on the
  // selection's buttons count deliveries.
  const count = useInbox(({ threads }) => threads.length)
  // Compared with all loaded deliveries, also those the current tab does not list. Without the
  // test for more than 0, an empty inbox would show the box as checked, since 0 equals 0.
  const isAllSelected = useInbox(
    ({ selection, deliveries }) => selection.size > 0 && selection.size === deliveries.length,
  )
  const { setMode, toggleSelectAll } = useInboxStore().getState()
  // `compose` takes no argument, so the click event it is called with does not end up as a
  // prefill.
  const { compose } = useWritingStore().getState()
  return (
    <header className="inbox-bar">
      <Checkbox aria-label="Select all" checked={isAllSelected} onChange={toggleSelectAll} />
      {mode !== 'history' && (
        <Button kind="primary" size="small" icon={icons.write} onClick={compose}>
          Compose
        </Button>
      )}
      <SelectionActions />
      <AgentFilter />
      <div className="inbox-bar-end">
        <Tabs label="Delivery view" options={TABS} value={mode} onChange={setMode} />
        <span role="status">{!loading && `${count} ${COUNTED[mode][count === 1 ? 0 : 1]}`}</span>
      </div>
    </header>
  )
}

function SelectionActions() {
  const mode = useInbox((state) => state.mode)
  const count = useInbox(({ selection }) => selection.size)
  // Can be less than the selection. In Sent, with five selected of which the user wrote two, the
  // buttons read Archive (5) and Delete (2).
  const deletable = useInbox((state) => (state.selection.size > 0 ? findDeletable(state).length : 0))
  const { archiveSelected, restoreSelected, askToDeleteSelected } = useInboxStore().getState()
  // Comes after the hooks, which must run on each render, even when there is nothing to draw.
  if (mode === 'submissions' || count === 0) return null
  return (
    <div>
      {mode === 'history' ? (
        <IconButton
          place="row"
          icon={icons.restore}
          label={`Restore (${count})`}
          onClick={() => void restoreSelected()}
        />
      ) : (
        <IconButton
          place="row"
          icon={icons.archive}
          label={`Archive (${count})`}
          onClick={() => void archiveSelected()}
        />
      )}
      {deletable > 0 && (
        <IconButton
          place="row"
          icon={icons.remove}
          tone="danger"
          label={`Delete (${deletable})`}
          onClick={askToDeleteSelected}
        />
      )}
    </div>
  )
}

/**
 * Appears only while a filter is set, and a click sets it back to null, which stands for all
 * agents.
 */
function AgentFilter() {
  const filter = useNavigationStore((state) => state.deliveryAgentFilter)
  const { setDeliveryAgentFilter } = useNavigationStore.getState()
  if (!filter) return null
  return (
    <Button size="small" title="Show all deliveries" onClick={() => setDeliveryAgentFilter(null)}>
      <OneLine>Agent {nameOfFilter(filter)}</OneLine>
      <icons.close size={10} weight="bold" />
    </Button>
  )
}
