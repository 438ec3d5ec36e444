/** What the marketplace offers, and what of it the user has. */
import type { MarketplaceItem } from '../../../window-bridge/marketplace.ts'
import { settle } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { MarketplaceActions, MarketplaceState, PluginInstallState } from '../session-store-types.ts'
import type { SessionAccess } from './changes.ts'

export const INITIAL_MARKETPLACE: MarketplaceState = {
  marketplaceCatalog: [],
  marketplaceLoading: false,
  marketplaceError: null,
  marketplaceInstalledNames: [],
  marketplacePluginStates: {},
  marketplaceFailures: {},
}

/**
 * Installing, removing and liking each end in a state update even when the bridge call fails. The
 * callback hears of an item only after its installation or removal has succeeded, when the state
 * already shows it.
 */
export function createMarketplaceActions(
  { getState, setState }: SessionAccess,
  tarvio: TarvioBridge,
  skillChanged: (item: MarketplaceItem, isInstalled: boolean) => void,
): MarketplaceActions {
  // Built from the state at the time of the update, so installations that overlap do not undo each
  // other's entries.
  const setPluginState = ({ id }: MarketplaceItem, pluginState: PluginInstallState) =>
    setState((state) => ({ marketplacePluginStates: { ...state.marketplacePluginStates, [id]: pluginState } }))
  /** All items of that name share one place: another one would be written over it. */
  const setInstalled = (item: MarketplaceItem, marketplaceInstalledNames: string[], pluginState: PluginInstallState) =>
    setState(({ marketplaceCatalog, marketplacePluginStates }) => {
      const name = item.installName.toLowerCase()
      const namesakes = marketplaceCatalog.filter(({ installName }) => installName.toLowerCase() === name)
      // The item is named beside its namesakes because the catalog may not contain it, for example
      // before the first load. If it does, the repeated id collapses into one key.
      const changes = Object.fromEntries([item, ...namesakes].map(({ id }) => [id, pluginState]))
      return { marketplaceInstalledNames, marketplacePluginStates: { ...marketplacePluginStates, ...changes } }
    })
  const setFailure = ({ id }: MarketplaceItem, failure: string) =>
    setState(({ marketplaceFailures }) => ({ marketplaceFailures: { ...marketplaceFailures, [id]: failure } }))
  const setLike = (itemId: string, { liked, count }: { liked: boolean; count: number }) =>
    setState(({ likes }) => ({ likes: { ...likes, [itemId]: { liked, count, updatedAt: Date.now() } } }))

  return {
    async loadMarketplace(forceRefresh = false) {
      setState({ marketplaceLoading: true, marketplaceError: null })
      // Not awaited: the list does not wait for the likes.
      void getState().loadLikes()
      const request = tarvio.fetchMarketplace(forceRefresh).then(async (catalog) => {
        return { ...catalog, names: await tarvio.listInstalledPlugins() } // an installation may have ended meanwhile
      })
      // Both requests are settled as one, so a failure of either ends the load in the same place.
      const answer = await settle(request)
      if (!answer.ok) return setState({ marketplaceLoading: false, marketplaceError: answer.error })
      const { plugins, error, names } = answer.value
      // An error counts only when there is nothing to show. With one source down and another
      // answering, the list appears and the error is dropped.
      if (error && plugins.length === 0) return setState({ marketplaceLoading: false, marketplaceError: error })
      // The states are read after the waits, so an installation that began during the load is
      // seen.
      setState({
        marketplaceLoading: false,
        marketplaceCatalog: plugins,
        marketplaceInstalledNames: names,
        marketplacePluginStates: installStates(plugins, names, getState().marketplacePluginStates),
      })
    },
    async installMarketplacePlugin(item) {
      const { repo, installName, marketplace, sourcePath, isSkillMd, installType, repoUrl, installCommand = '' } = item
      setPluginState(item, 'installing')
      // The reason of an earlier attempt is blanked, or it would still stand there during the new
      // one.
      setFailure(item, '')
      const answer = await settle(
        tarvio.installPlugin(
          repo,
          installName,
          marketplace,
          sourcePath,
          isSkillMd,
          installType,
          repoUrl,
          installCommand,
        ),
      )
      // Two kinds of failure meet here: the call itself broke, or it came back with a refusal.
      // Both carry their reason in the same field.
      const outcome = answer.ok ? answer.value : answer
      if (!outcome.ok) {
        setFailure(item, outcome.error)
        return setPluginState(item, 'failed')
      }
      // The names are read after the wait, so another item that was installed in the meantime
      // stays in the list.
      setInstalled(item, [...getState().marketplaceInstalledNames, installName], 'installed')
      skillChanged(item, true)
    },
    async uninstallMarketplacePlugin(item) {
      setFailure(item, '')
      const answer = await settle(tarvio.uninstallPlugin(item.installName))
      const outcome = answer.ok ? answer.value : answer
      // The state was not touched before the call, so after a failure the item is shown as it was,
      // with the reason added.
      if (!outcome.ok) return setFailure(item, outcome.error)
      const names = getState().marketplaceInstalledNames.filter((name) => name !== item.installName)
      setInstalled(item, names, 'not_installed')
      skillChanged(item, false)
    },
    async toggleLike(itemId) {
      // An item without an entry starts as not liked with a count of 0; this is also what a
      // failure restores.
      const before = getState().likes[itemId] ?? { liked: false, count: 0 }
      const liked = !before.liked
      // Shown before the bridge answers: 41 becomes 42 on a like, and taking a like back at 0
      // stays at 0 instead of going to -1.
      setLike(itemId, { liked, count: Math.max(0, before.count + (liked ? 1 : -1)) })
      const answer = await settle(tarvio.toggleLike(itemId))
      // The answer's own figures replace the guess, since others may have changed the count.
      setLike(itemId, answer.ok ? answer.value : before)
    },
  }
}

type States = Record<string, PluginInstallState>

/**
 * Builds the states afresh for the items given: those of items no longer listed drop out, and
 * "failed" becomes whatever the names say.
 */
function installStates(items: MarketplaceItem[], names: string[], before: States): States {
  const installed = new Set(names.map((name) => name.toLowerCase()))
  // A SKILL.md item is known by its bare name only. Others also count under name@marketplace, so
  // "Plugin" from "Night" is found as "plugin@night".
  const isInstalled = ({ installName, marketplace, isSkillMd }: MarketplaceItem) =>
    installed.has(installName.toLowerCase()) ||
    (!isSkillMd && installed.has(`${installName}@${marketplace}`.toLowerCase()))
  const stateOf = (item: MarketplaceItem): PluginInstallState => {
    // Goes first, because the names may not list an item whose installation is still under way,
    // and it would flip to not installed.
    if (before[item.id] === 'installing') return 'installing'
    return isInstalled(item) ? 'installed' : 'not_installed'
  }
  return Object.fromEntries(items.map((item) => [item.id, stateOf(item)]))
}
