/**
 * What the inbox knows and does. Each visit to the page has one of its own. What is chosen in other places decides with its mode
 * what it lists: the organisation, and perhaps one agent.
 */
import { create } from 'zustand'
import type { AgentActivityEvent } from '../../window-bridge/agent-activity.ts'
import { withoutWaiting } from '../../window-bridge/bridge-transport.ts'
import type { DeliveryRecord } from '../../window-bridge/deliveries.ts'
import { settle } from '../../window-bridge/result.ts'
import type { Subscription } from '../../window-bridge/subscriptions.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { DepartmentStore } from '../org/department-store.ts'
import { keepUnchanged } from '../state/keep-unchanged.ts'
import type { createNavigationStore } from '../state/navigation-store.ts'
import { reloadInTurn } from '../state/reload-in-turn.ts'
import {
  applyPersistedDeliveryState,
  clearPersistedMarks,
  dismissDeliveryPersistently,
  markDeliveryReadPersistently,
  persistMark,
} from './read-state.ts'
import {
  type DeliveryThread,
  filterDeliveriesForActiveOrg,
  type InboxMode,
  threadsOfMode,
  withTexts,
} from './threads/delivery-threads.ts'

/** So many more threads are listed with each press. */
export const THREADS_PER_PAGE = 50
/** What agents tell that may change the list. */
const NEWS: Record<InboxMode, AgentActivityEvent['type'][]> = {
  inbox: ['delivery'],
  sent: [],
  submissions: ['delivery', 'error'],
  history: [],
}

type InboxState = {
  mode: InboxMode
  /** Until the first answer for this mode, organisation and agent. */
  loading: boolean
  /**
   * What show() was last given, with deliveries of threads that the mode leaves out. The threads
   * are derived from it there, so a change of the list has to go through show().
   */
  deliveries: DeliveryRecord[]
  /** Those of the mode. */
  threads: DeliveryThread[]
  shownCount: number
  /** Of each agent of whose work the user is told. */
  subscriptions: ReadonlyMap<string, Subscription>
  /** Ids of deliveries, perhaps of some that are not listed any more. */
  selection: ReadonlySet<string>
  openThreadId: string | null
  /** The delivery that another page has asked for, to be brought into view. */
  focused: { id: string } | null
  /** What the user is asked about before it is gone for good: one delivery, or what is selected. */
  deleting: { deliveries: DeliveryRecord[]; isSelection: boolean } | null
}

type InboxActions = {
  /** Answers the function that ends it. */
  follow(): () => void
  refresh(): Promise<void>
  setMode(mode: InboxMode): void
  showMore(): void
  /** Opening a thread reads its newest delivery. */
  toggleThread(thread: DeliveryThread): void
  markRead(delivery: Pick<DeliveryRecord, 'id' | 'read'>): void

  toggleSelect(id: string): void
  toggleSelectAll(): void
  archiveSelected(): Promise<void>
  restoreSelected(): Promise<void>

  star(id: string, starred: boolean): Promise<void>
  archive(id: string): Promise<void>
  restore(id: string): Promise<void>
  dismiss(delivery: DeliveryRecord): void
  dismissThread(thread: DeliveryThread): void
  cancelSubscription(agentId: string): Promise<void>

  askToDelete(delivery: DeliveryRecord): void
  askToDeleteSelected(): void
  keep(): void
  /** Deletes what the user was asked about. */
  deleteAsked(): Promise<void>
}

type Dependencies = {
  bridge: TarvioBridge
  navigation: ReturnType<typeof createNavigationStore>
  departments: DepartmentStore
  /**
   * Dates the readAt shown in the list. The marks that are kept take their time from Date.now()
   * instead.
   */
  now: () => number
}

export type Inbox = ReturnType<typeof createInbox>

/**
 * Creating the store loads nothing: follow() makes the first request and listens for changes.
 */
export function createInbox({ bridge, navigation, departments, now }: Dependencies, initialMode: InboxMode) {
  return create<InboxState & InboxActions>((set, get) => {
    // Also tells which list is the current one: open() and the end of follow() put another
    // function here, and an answer whose own function no longer stands here is dropped.
    let reload = async () => {}

    /** Lists anew what the mode, the organisation and the agent now ask for. Answers to what was asked before are dropped. */
    function open(mode: InboxMode) {
      // Organisation and agent are read once and hold for each reload of this opening, so a change
      // of either needs another open().
      const { activeOrgId: orgId } = departments.getState()
      const agentId = navigation.getState().deliveryAgentFilter?.agentId
      const reloadThis = reloadInTurn(async () => {
        const answer = await settle(loadDeliveries(bridge, { mode, orgId, agentId }))
        if (reload !== reloadThis) return
        // After a failed request the list is empty.
        show(answer.ok ? keepUnchanged(get().deliveries, answer.value) : [])
        // Has to come before showRequested(), which does nothing while this is set.
        set({ loading: false })
        showRequested()
        // Not asked for when the list itself failed; the subscriptions known so far then stay. If
        // only this request fails, they are emptied.
        const subscriptions = answer.ok && (await settle(bridge.listSubscriptions()))
        // Compared once more, since time has passed and showRequested() may itself have opened
        // another mode.
        if (reload !== reloadThis || !subscriptions) return
        set({ subscriptions: new Map(subscriptions.ok ? subscriptions.value.map((each) => [each.agentId, each]) : []) })
      })
      reload = reloadThis
      // The mode must be set before show([]), which groups by it. Showing nothing also closes the
      // open thread, so none stays open from the former list.
      set({ mode, loading: true, selection: new Set(), shownCount: THREADS_PER_PAGE })
      show([])
      void reload()
    }

    function show(deliveries: DeliveryRecord[]) {
      const { mode, openThreadId } = get()
      const threads = threadsOfMode(mode, deliveries)
      // A thread that is no longer listed cannot stay open. Reloads that still bring it leave it
      // as it is.
      const isOpen = threads.some(({ threadId }) => threadId === openThreadId)
      set({ deliveries, threads, openThreadId: isOpen ? openThreadId : null })
    }

    function change(ids: readonly string[], changes: (delivery: DeliveryRecord) => Partial<DeliveryRecord>) {
      const { deliveries } = get()
      // Ids that are not listed change nothing, and whoever watches the store is not woken.
      // Records that are not meant keep their identity below.
      if (!deliveries.some(({ id }) => ids.includes(id))) return
      show(deliveries.map((each) => (ids.includes(each.id) ? { ...each, ...changes(each) } : each)))
    }

    function takeAway(ids: readonly string[]) {
      const gone = new Set(ids)
      show(get().deliveries.filter(({ id }) => !gone.has(id)))
      // What is gone must leave the selection too, or a later bulk request would still name it.
      set({ selection: get().selection.difference(gone) })
    }

    function showAsRead(ids: readonly string[]) {
      // Those already read are left out, so news of a mark made here changes nothing a second
      // time.
      const unread = get().deliveries.filter(({ id, read }) => !read && ids.includes(id))
      change(
        unread.map(({ id }) => id),
        ({ readAt }) => ({ read: true, readAt: readAt ?? now() }),
      )
    }

    /** Another page asks for a delivery, which may lie under another mode or agent. */
    function showRequested() {
      // Searches in up to three rounds: the present list, then without the agent filter, then in
      // the inbox. The request stays pending meanwhile, and the reload that follows each step
      // comes back here. It is cleared once the delivery is found or no wider list is left.
      const { loading, threads, mode, shownCount } = get()
      const { pendingDeliveryFocusId: id, deliveryAgentFilter, ...requests } = navigation.getState()
      if (!id || loading) return
      const place = threads.findIndex(({ members }) => members.some((member) => member.id === id))
      const thread = threads[place]
      if (!thread && deliveryAgentFilter) return requests.setDeliveryAgentFilter(null)
      if (!thread && mode !== 'inbox') return get().setMode('inbox')
      requests.setPendingDeliveryFocusId(null)
      if (!thread) return
      // The thread must lie within the listed pages: at place 120 it is the 121st, 121 / 50 rounds
      // up to 3, and 150 threads are listed. A count that is already higher stays.
      const pages = Math.ceil((place + 1) / THREADS_PER_PAGE)
      // The focus is a new object each time, so asking for the same delivery again still counts as
      // a change.
      set({
        shownCount: Math.max(shownCount, pages * THREADS_PER_PAGE),
        openThreadId: thread.threadId,
        focused: { id },
      })
      get().markRead(thread.members.find((member) => member.id === id)!)
    }

    async function thenReload(request: Promise<unknown>) {
      // The outcome is not looked at: the list is fetched either way and shows what the main
      // process holds.
      await settle(request)
      await reload()
    }

    async function changeSelected(request: (ids: string[]) => Promise<unknown>) {
      // The request gets a copy of the ids. Afterwards the selection is emptied whatever was
      // answered.
      await settle(request([...get().selection]))
      set({ selection: new Set() })
      await reload()
    }

    return {
      mode: initialMode,
      loading: true,
      deliveries: [],
      threads: [],
      shownCount: THREADS_PER_PAGE,
      subscriptions: new Map(),
      selection: new Set(),
      openThreadId: null,
      focused: null,
      deleting: null,

      follow() {
        open(get().mode)
        // Each entry is a function that ends one subscription.
        const endings = [
          departments.subscribe((state, before) => {
            if (state.activeOrgId !== before.activeOrgId) open(get().mode)
          }),
          navigation.subscribe((state, before) => {
            // When the agent and the requested delivery change together, opening is enough, since
            // its reload ends in showRequested().
            if (state.deliveryAgentFilter?.agentId !== before.deliveryAgentFilter?.agentId) open(get().mode)
            else if (state.pendingDeliveryFocusId !== before.pendingDeliveryFocusId) showRequested()
          }),
          bridge.onDeliveryReadStateChanged(({ deliveryIds }) => showAsRead(deliveryIds ?? [])),
          bridge.onAgentActivity(({ type }) => {
            // Sent and history have no news to wait for, so nothing reloads them here.
            if (NEWS[get().mode].includes(type)) void reload()
          }),
        ]
        return () => {
          for (const end of endings) end()
          // Answers still under way no longer find their own function here and are dropped;
          // refresh() then does nothing.
          reload = async () => {}
        }
      },
      // Looks the function up at each call, so whoever keeps refresh reaches the list that is
      // current by then.
      refresh: () => reload(),
      setMode(mode) {
        if (mode !== get().mode) open(mode)
      },
      showMore: () => set({ shownCount: get().shownCount + THREADS_PER_PAGE }),
      toggleThread({ threadId, latest }) {
        // One id is kept, so opening a thread closes the one before it. Closing marks nothing as
        // read.
        const opens = get().openThreadId !== threadId
        set({ openThreadId: opens ? threadId : null })
        if (opens) get().markRead(latest)
      },
      markRead(delivery) {
        if (delivery.read) return
        // The list changes at once and does not wait for the main process.
        showAsRead([delivery.id])
        void markDeliveryReadPersistently(delivery.id)
      },

      toggleSelect(id) {
        // Adds the id if it is missing and takes it out if it is there, in a new set, as a change
        // made in place would go unnoticed.
        set({ selection: get().selection.symmetricDifference(new Set([id])) })
      },
      toggleSelectAll() {
        const { selection, deliveries } = get()
        // Compares sizes only: with 3 of 5 selected all 5 become selected, with 5 of 5 none.
        const isAll = selection.size === deliveries.length
        set({ selection: new Set(isAll ? [] : deliveries.map(({ id }) => id)) })
      },
      // The bridge's method is handed over by itself and called without its object, so it must not
      // rely on "this".
      archiveSelected: () => changeSelected(bridge.archiveDeliveriesBulk),
      restoreSelected: () => changeSelected(bridge.unarchiveDeliveriesBulk),

      async star(id, starred) {
        await settle(bridge.starDelivery(id, starred))
        change([id], () => ({ starred }))
      },
      archive: (id) => thenReload(bridge.archiveDelivery(id)),
      restore: (id) => thenReload(bridge.unarchiveDelivery(id)),
      dismiss({ id }) {
        // The mark is stored before this call first waits, so a reload started right afterwards
        // already finds it.
        void dismissDeliveryPersistently(id)
        takeAway([id])
      },
      dismissThread({ threadId, members }) {
        const ids = members.map(({ id }) => id)
        // Every member is marked in the page, but the main process gets one request for the whole
        // thread.
        persistMark('dismissed', ids)
        takeAway(ids)
        withoutWaiting(bridge.dismissDeliveriesByThread(threadId))
      },
      async cancelSubscription(agentId) {
        const subscription = get().subscriptions.get(agentId)
        const answer = subscription && (await settle(bridge.cancelSubscription(subscription.id)))
        // Without a known subscription nothing was sent; without a true answer the entry stays.
        if (!answer?.ok || !answer.value) return
        // Built from the map as it is after the wait, so that changes made meanwhile are not lost.
        set({ subscriptions: new Map([...get().subscriptions].filter(([id]) => id !== agentId)) })
      },

      askToDelete: (delivery) => set({ deleting: { deliveries: [delivery], isSelection: false } }),
      askToDeleteSelected: () => set({ deleting: { deliveries: findDeletable(get()), isSelection: true } }),
      keep: () => set({ deleting: null }),
      async deleteAsked() {
        // May only be called while something is being asked about.
        const { deliveries, isSelection } = get().deleting!
        const ids = deliveries.map(({ id }) => id)
        set({ deleting: null })
        // Each request is settled by itself, so one failure does not hide the outcome of the
        // others. The answers keep the order of the ids.
        const answers = await Promise.all(ids.map((id) => settle(bridge.deleteDelivery(id))))
        // Only a plain true counts as deleted. If the second of a, b and c fails, a and c are
        // taken away, and as 2 is less than 3 the list is loaded again.
        const gone = ids.filter((_, index) => {
          const answer = answers[index]!
          return answer.ok && answer.value === true
        })
        clearPersistedMarks(gone)
        takeAway(gone)
        // Drops what could not be deleted, and what was selected but stood in no listed thread.
        if (isSelection) set({ selection: new Set() })
        if (gone.length < ids.length) await reload()
      },
    }
  })
}

/** What the selection's delete button takes: nothing that stands in a thread that is not listed. */
export function findDeletable({ threads, selection }: Pick<InboxState, 'threads' | 'selection'>): DeliveryRecord[] {
  // Goes through the threads because the selection can hold more: selecting all takes every loaded
  // delivery, listed or not.
  return threads.flatMap(({ members }) => members.filter(({ id }) => selection.has(id)))
}

type Wanted = { mode: InboxMode; orgId: string | null; agentId: string | undefined }

async function loadDeliveries(bridge: TarvioBridge, { mode, orgId, agentId }: Wanted): Promise<DeliveryRecord[]> {
  const org = { orgId: orgId ?? undefined }
  const answer =
    mode === 'submissions'
      ? await bridge.listPendingReviews(org)
      : await bridge.listDeliveries({ archived: mode === 'history', agentId, ...org })
  // Anything but an array counts as an empty list.
  const stored = Array.isArray(answer) ? answer : []
  // The page's marks come first, so that a dismissal the main process has not got yet already
  // counts in the filter below.
  const deliveries = filterDeliveriesForActiveOrg(applyPersistedDeliveryState(stored), orgId).map(withTexts)
  if (mode !== 'inbox') return deliveries
  // The other modes keep dismissed deliveries. In the inbox those the user sent stay as well.
  return deliveries.filter(({ userDismissed, sender }) => !userDismissed || sender === 'user')
}
