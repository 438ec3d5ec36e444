/** The panels beside the card, of which one is open at a time, and the two popovers, which may stand beside one. */
import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { PanelActions, PanelState } from '../session-store-types.ts'
import type { SessionAccess } from './changes.ts'

/**
 * Holds the open panels as flags in the session state. Opening a panel resets all of these flags
 * and then sets its own, which is what keeps two panels from being open together; closing touches
 * only the flags that belong to the panel. The two popovers reset just the browser panel and leave
 * the others alone. The embedded browser has to be hidden by a separate call, made while the state
 * still says that its panel is open.
 */
export const CLOSED_PANEL_STATE: PanelState = {
  marketplaceOpen: false,
  connectorsPopoverOpen: false,
  tabConnectorOpen: false,
  skillsMarketplaceOpen: false,
  connectorMarketplaceOpen: false,
  pinsOpen: false,
  orbManagerOpen: false,
  orbCreatorOpen: false,
  activeOrbPanel: null,
  browserPanelOpen: false,
  browserPanelAgentId: null,
  browserPanelAgentName: null,
  browserPanelInitialRunId: null,
}

/** The run that the panel opens on stays known until it is asked for. */
const CLOSED_BROWSER_PANEL = { browserPanelOpen: false, browserPanelAgentId: null, browserPanelAgentName: null }
/**
 * The creator and an orb's own panel close with the manager, so it doesn't reopen on either of
 * them.
 */
const CLOSED_ORB_MANAGER = { orbManagerOpen: false, orbCreatorOpen: false, activeOrbPanel: null }

export function createPanelActions({ getState, setState }: SessionAccess, tarvio: TarvioBridge): PanelActions {
  // The order of the spreads matters: `panel` comes last, or the closed state would undo it. A run
  // id left over from an earlier opening is dropped here as well.
  const openPanel = (panel: Partial<PanelState>) => setState({ ...CLOSED_PANEL_STATE, isExpanded: false, ...panel })

  /** The main process draws the embedded browser above the page, so it would stay in sight. */
  function hideBrowser() {
    if (getState().browserPanelOpen) withoutWaiting(tarvio.embeddedBrowserHide())
  }

  const openOverBrowser = (panel: Partial<PanelState>) => {
    // This has to come first: hideBrowser looks at browserPanelOpen, which openPanel sets to
    // false.
    hideBrowser()
    openPanel(panel)
  }

  return {
    toggleMarketplace() {
      if (getState().marketplaceOpen) setState({ marketplaceOpen: false })
      else openOverBrowser({ marketplaceOpen: true })
    },
    closeMarketplace: () => setState({ marketplaceOpen: false }),
    toggleConnectorsPopover() {
      setState((state) => ({ ...CLOSED_BROWSER_PANEL, connectorsPopoverOpen: !state.connectorsPopoverOpen }))
    },
    closeConnectorsPopover: () => setState({ connectorsPopoverOpen: false }),
    toggleTabConnector() {
      hideBrowser()
      setState((state) => ({ ...CLOSED_BROWSER_PANEL, tabConnectorOpen: !state.tabConnectorOpen }))
    },
    closeTabConnector: () => setState({ tabConnectorOpen: false }),
    toggleSkillsMarketplace() {
      if (getState().skillsMarketplaceOpen) return setState({ skillsMarketplaceOpen: false })
      openOverBrowser({ skillsMarketplaceOpen: true })
      // Asked for on opening only, and not awaited: the panel is already open while the list
      // loads.
      void getState().loadMarketplace()
    },
    closeSkillsMarketplace: () => setState({ skillsMarketplaceOpen: false }),
    openConnectorMarketplace: () => openOverBrowser({ connectorMarketplaceOpen: true }),
    closeConnectorMarketplace: () => setState({ connectorMarketplaceOpen: false }),
    togglePins() {
      if (getState().pinsOpen) setState({ pinsOpen: false })
      else openOverBrowser({ pinsOpen: true })
    },
    closePins: () => setState({ pinsOpen: false }),
    toggleOrbManager() {
      if (getState().orbManagerOpen) setState(CLOSED_ORB_MANAGER)
      else openOverBrowser({ orbManagerOpen: true })
    },
    closeOrbManager: () => setState(CLOSED_ORB_MANAGER),
    openOrbCreator: () => openPanel({ orbManagerOpen: true, orbCreatorOpen: true }),
    // orbManagerOpen is left alone, so the user comes back to the manager.
    closeOrbCreator: () => setState({ orbCreatorOpen: false, activeOrbPanel: null }),
    openBrowserPanel(browserPanelAgentId, browserPanelAgentName) {
      openPanel({ browserPanelOpen: true, browserPanelAgentId, browserPanelAgentName })
    },
    openBrowserPanelForRun(browserPanelAgentId, browserPanelAgentName, browserPanelInitialRunId) {
      openPanel({ browserPanelOpen: true, browserPanelAgentId, browserPanelAgentName, browserPanelInitialRunId })
    },
    // CLOSED_BROWSER_PANEL leaves the run id out, so it is reset here by name; otherwise the next
    // reader would get a run of the closed panel.
    closeBrowserPanel: () => setState({ ...CLOSED_BROWSER_PANEL, browserPanelInitialRunId: null }),
    // Hands the run id out once: with 'r1' stored, the first call returns 'r1' and the next one
    // null.
    consumeBrowserPanelInitialRunId() {
      const runId = getState().browserPanelInitialRunId
      if (runId !== null) setState({ browserPanelInitialRunId: null })
      return runId
    },
  }
}
