/** Makes the store of the overlay's chat tabs. Each subject has its file in `session/`. */
import { create } from 'zustand'
import type { MarketplaceItem } from '../../window-bridge/marketplace.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { createBranchActions } from './session/branches.ts'
import { createCollectionActions, INITIAL_COLLECTIONS } from './session/collections.ts'
import { createConnectionActions, INITIAL_CONNECTIONS } from './session/connections.ts'
import { createContextActions, INITIAL_CONTEXTS } from './session/contexts.ts'
import { createMarketplaceActions, INITIAL_MARKETPLACE } from './session/marketplace.ts'
import { createOrbBuilding, createSendOrbWish, keepBuildingToItsTab } from './session/orb-building.ts'
import { createOrbActions, INITIAL_ORBS } from './session/orbs.ts'
import { createOverlayActions, followAccount, INITIAL_OVERLAY } from './session/overlay-settings.ts'
import { CLOSED_PANEL_STATE, createPanelActions } from './session/panels.ts'
import { createPlanDecision } from './session/plans.ts'
import { ConversationLoader } from './session/reopening.ts'
import { createRunActions } from './session/run-events.ts'
import { ConversationSaver } from './session/saving.ts'
import { createRetryPrompt, createSendMessage } from './session/sending.ts'
import { createTabActions, initialTabState } from './session/tabs.ts'
import type { SessionState } from './session-store-types.ts'

/**
 * What the store is given from outside. Three of the callbacks return or react at the moment they
 * are called, so `activeOrgId` and `whenBackendChosen` are passed on as functions, not as values:
 * a value read here would stay what it was when the store was made.
 */
type Dependencies = {
  tarvio: TarvioBridge
  /** The organisation that the user looks at. */
  activeOrgId: () => string | null
  /** Called when a run has ended with its answer. */
  runCompleted: () => void
  /** Called when the user has installed or removed one. */
  skillChanged: (item: MarketplaceItem, isInstalled: boolean) => void
  /** While what answers by default is still being looked for. */
  whenBackendChosen: () => Promise<void> | undefined
}

/**
 * Taken from the return type, so it follows the store that zustand builds, including the
 * `subscribe` that hands a listener the new and the former state.
 */
export type SessionStore = ReturnType<typeof createSessionStore>

/**
 * Each call makes a store with a saver and a loader of its own; nothing is shared between two
 * stores through this module.
 */
export function createSessionStore({
  tarvio,
  activeOrgId,
  runCompleted,
  skillChanged,
  whenBackendChosen,
}: Dependencies) {
  // The groups of actions get `access`, the store's own interface, in place of the bare set and
  // get. Until this function returns there is no state: `getState()` gives undefined, so a factory
  // may keep `access` for later but must not read the state while it is being called.
  return create<SessionState>((_set, _get, access) => {
    // One saver serves the loader and the actions alike, so it has to be made first.
    const saver = new ConversationSaver(access, tarvio)
    const loader = new ConversationLoader(access, tarvio, saver)
    // Bound because the actions receive it as a plain function; called without its saver, the
    // method would lose `this`. The same holds for the next one.
    const persistTabTail = saver.persistTabTail.bind(saver)
    const persistMessage = saver.persistMessage.bind(saver)
    // Made ahead of the returned object because sending, the branch actions and orb building all
    // take this same function.
    const sendOrbWish = createSendOrbWish(access, { tarvio, persistTabTail, runCompleted })
    followAccount(access, tarvio)
    keepBuildingToItsTab(access)
    // The type `SessionState` demands each field and action, so a forgotten group fails to
    // compile. A name used by two groups would not: the later spread would silently replace the
    // earlier one.
    return {
      ...initialTabState(),
      ...createTabActions(access, { tarvio, hydrateWhenEmpty: loader.hydrateWhenEmpty, persistTabTail }),
      sendMessage: createSendMessage(access, {
        tarvio,
        persistTabTail,
        persistMessage,
        activeOrgId,
        sendOrbWish,
        whenBackendChosen,
      }),
      retryPrompt: createRetryPrompt(access),
      ...createBranchActions(access, { tarvio, persistTabTail, sendOrbWish }),
      ...createRunActions(access, { tarvio, persistTabTail, runCompleted }),
      resolvePendingPlan: createPlanDecision(access, { tarvio, persistTabTail }),
      resumeSession: loader.resumeSession,
      reopenRunning: loader.reopenRunning,
      loadPersistedConversations: loader.loadPersistedConversations,
      persistAll: saver.persistAll,
      ...CLOSED_PANEL_STATE,
      ...createPanelActions(access, tarvio),
      ...INITIAL_CONTEXTS,
      ...createContextActions(access, tarvio),
      ...INITIAL_OVERLAY,
      ...createOverlayActions(access, tarvio),
      ...INITIAL_CONNECTIONS,
      ...createConnectionActions(access, tarvio),
      ...INITIAL_ORBS,
      ...createOrbActions(access),
      ...createOrbBuilding(access, { tarvio, sendOrbWish }),
      ...INITIAL_COLLECTIONS,
      ...createCollectionActions(access, tarvio),
      ...INITIAL_MARKETPLACE,
      ...createMarketplaceActions(access, tarvio, skillChanged),
    }
  })
}
