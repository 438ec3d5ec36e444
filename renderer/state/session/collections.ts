/** What the panels of pins and of the marketplace show, as far as it outlives them. */
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { CollectionActions, CollectionState } from '../session-store-types.ts'
import { answerOf } from './bridge-answer.ts'
import type { SessionAccess } from './changes.ts'

export const INITIAL_COLLECTIONS: CollectionState = {
  pins: [],
  pinsFilter: 'all',
  pinsSearch: '',
  marketplaceSearch: '',
  marketplaceFilter: 'All',
  likes: {},
}

/**
 * All but `loadLikes` change the store at once and ask nothing of the bridge.
 */
export function createCollectionActions({ setState }: SessionAccess, tarvio: TarvioBridge): CollectionActions {
  return {
    // The newest pin comes first.
    addPin: (pin) => setState(({ pins }) => ({ pins: [pin, ...pins] })),
    removePin: (pinId) => setState(({ pins }) => ({ pins: pins.filter(({ id }) => id !== pinId) })),
    setPinsFilter: (pinsFilter) => setState({ pinsFilter }),
    setPinsSearch: (pinsSearch) => setState({ pinsSearch }),
    setMarketplaceSearch: (marketplaceSearch) => setState({ marketplaceSearch }),
    setMarketplaceFilter: (marketplaceFilter) => setState({ marketplaceFilter }),
    async loadLikes() {
      // A failed request gives undefined and leaves the likes as they were. An answer replaces the
      // whole map and is not merged into it.
      const answer = await answerOf(tarvio.getAllLikes())
      if (answer) setState({ likes: answer.likes })
    },
  }
}
