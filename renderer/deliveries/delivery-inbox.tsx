/*
 * Lays out the deliveries page: the bar, the list for the current mode, the question before a
 * deletion, and the composer. Each visit gets its own inbox and writing stores from `openInbox`,
 * and `InboxContext` hands them to the parts below, which read their state there and call the
 * stores' actions. The inbox follows what happens elsewhere for as long as the page is mounted.
 * Both exported pages are the same component, started in different modes.
 */
import { useEffect, useRef, useState } from 'react'
import { Button, ConfirmDialog, EmptyState, Loading, ScrollArea } from '../kit/index.ts'
import { openInbox, useNavigationStore } from '../stores.ts'
import { DeliveryComposer } from './composer/delivery-composer.tsx'
import { EMPTY_TEXTS } from './empty-texts.ts'
import { THREADS_PER_PAGE } from './inbox.ts'
import { InboxBar } from './inbox-bar.tsx'
import { InboxContext, useInbox, useInboxStore, useWritingStore } from './inbox-context.ts'
import { nameOfFilter } from './name-of-filter.ts'
import { SubmissionsList } from './submissions/submissions-list.tsx'
import type { InboxMode } from './threads/delivery-threads.ts'
import { ThreadRow } from './threads/thread-row.tsx'
import './delivery-inbox.css'

export const Deliveries = () => <DeliveryInbox />
export const History = () => <DeliveryInbox initialMode="history" />

/** What agents have delivered to the user, and what the user wrote to them, like mail. */
function DeliveryInbox({ initialMode = 'inbox' }: { initialMode?: InboxMode }) {
  // State keeps the stores for the whole visit; called directly in the body, `openInbox` would
  // make new ones on each render.
  const [page] = useState(() => openInbox(initialMode))
  // What `follow` returns serves as the effect's cleanup, so following ends when the user leaves
  // the page.
  useEffect(() => page.inbox.getState().follow(), [page])
  return (
    <InboxContext value={page}>
      <div className="inbox">
        <InboxBar />
        <InboxList />
      </div>
      <DeleteQuestion />
      <Composer />
    </InboxContext>
  )
}

function InboxList() {
  const mode = useInbox((state) => state.mode)
  const loading = useInbox((state) => state.loading)
  const threads = useInbox((state) => state.threads)
  const shownCount = useInbox((state) => state.shownCount)
  const { showMore } = useInboxStore().getState()
  const list = useRef<HTMLUListElement>(null)
  // Stands before the early returns, because hooks must run in the same order on each render.
  // Until the list is drawn, the ref is null.
  useFocusRequest(list)
  if (loading) return <Loading text="Loading..." />
  // Has to come before the check for no threads: submissions have a list of their own, and
  // `EMPTY_TEXTS` has no entry for this mode.
  if (mode === 'submissions') return <SubmissionsList />
  if (threads.length === 0) return <NoDeliveries mode={mode} />
  // Can be negative, as `shownCount` may exceed the list: 80 threads with 100 shown give -20, and
  // the button stays away.
  const remaining = threads.length - shownCount
  return (
    <ScrollArea className="inbox-list">
      <ul ref={list}>
        {threads.slice(0, shownCount).map((thread) => (
          <ThreadRow key={thread.threadId} thread={thread} />
        ))}
      </ul>
      {remaining > 0 && (
        <Button onClick={showMore}>
          Load more ({Math.min(THREADS_PER_PAGE, remaining)} of {remaining} remaining)
        </Button>
      )}
    </ScrollArea>
  )
}

/** Brings into view what another page has asked for. */
function useFocusRequest(list: React.RefObject<HTMLElement | null>) {
  const focused = useInbox((state) => state.focused)
  useEffect(() => {
    if (!focused) return
    // Waits for the next frame, so that the thread holding the delivery can be drawn first. If the
    // delivery is not in the list, nothing scrolls.
    const frame = requestAnimationFrame(() => {
      // Without escaping, a quote in the id would end the attribute's value early and make
      // `querySelector` throw.
      const delivery = list.current?.querySelector(`[data-delivery="${CSS.escape(focused.id)}"]`)
      delivery?.scrollIntoView({ block: 'center' })
    })
    // A newer request, or leaving the page, cancels a scroll that has not happened yet.
    return () => cancelAnimationFrame(frame)
  }, [focused, list])
}

function NoDeliveries({ mode }: { mode: keyof typeof EMPTY_TEXTS }) {
  const filter = useNavigationStore((state) => state.deliveryAgentFilter)
  const { icon, title, hint, titleOfAgent, hintOfAgent } = EMPTY_TEXTS[mode]
  if (!filter) return <EmptyState icon={icon} title={title} hint={hint} />
  // The name is given by a function because `replace` would read `$&` and the like in a plain
  // string as patterns.
  return (
    <EmptyState icon={icon} title={titleOfAgent.replace('<name>', () => nameOfFilter(filter))} hint={hintOfAgent} />
  )
}

function DeleteQuestion() {
  const deleting = useInbox((state) => state.deleting)
  const { keep, deleteAsked } = useInboxStore().getState()
  // The dialog stays mounted while closed. `deleting` is null then, so the count falls to 0 and
  // `first` is undefined.
  const count = deleting?.deliveries.length ?? 0
  const noun = count === 1 ? 'delivery' : 'deliveries'
  const [first] = deleting?.deliveries ?? []
  return (
    <ConfirmDialog
      open={deleting !== null}
      title={`Delete ${noun}`}
      verb="Delete"
      onConfirm={() => void deleteAsked()}
      onCancel={keep}
    >
      {deleting?.isSelection
        ? `Delete ${count} selected ${noun} permanently?`
        : first && `Delete "${first.title}" from ${first.agentName} permanently?`}
    </ConfirmDialog>
  )
}

function Composer() {
  // The first call takes the store from the context, the second subscribes to it. `composer` is a
  // store too and is passed on uncalled, so typing redraws the modal and not the page.
  const { composer, closeComposer } = useWritingStore()()
  return composer && <DeliveryComposer useDraft={composer} onClose={closeComposer} />
}
