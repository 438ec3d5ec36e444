/*
 * Shows what is shared with the next prompt, as a few pictures and a line of text. The selected
 * windows and tabs come from the session store, and both the pictures and the label are made from
 * them. A click on the text toggles the tab connector, while the close button empties both
 * selections. The fixed layoutId lets motion carry the pill between its two places.
 */
import { TabIcon } from '../browser/tab-icon.tsx'
import { Avatar, appearances, IconButton, icons, OneLine, Surface } from '../kit/index.ts'
import { useSessionStore } from '../stores.ts'
import { sharingPillLabel } from './sharing-label.ts'
import './sharing-pill.css'

const MAX_PICTURES = 3

/**
 * The selector returns a boolean, so going from one shared window to two draws nothing anew.
 */
export const useIsSharing = () =>
  useSessionStore((state) => state.selectedWindowContexts.length + state.selectedTabContexts.length > 0)

/** Tells what the next prompt shows of other programs. When the card opens, it moves from there to the composer. */
export function SharingPill({ on }: { on: 'card' | 'composer' }) {
  const windows = useSessionStore((state) => state.selectedWindowContexts)
  const tabs = useSessionStore((state) => state.selectedTabContexts)
  const isChromeConnected = useSessionStore((state) => state.chromeBridgeConnected)
  const { toggleTabConnector, clearWindowContexts, clearTabContexts } = useSessionStore.getState()
  // The prefixes keep a window and a tab with the same number from getting the same key.
  const pictures = [
    ...windows.map(({ id, ownerName, iconBase64 }) => (
      <Avatar
        key={`window ${id}`}
        of="user"
        size={16}
        initials={ownerName.charAt(0).toUpperCase()}
        picture={iconBase64 && `data:image/png;base64,${iconBase64}`}
      />
    )),
    ...tabs.map((tab) => <TabIcon key={`tab ${tab.tabId}`} {...tab} size={16} letterOf="site" />),
  ]
  const stopSharing = () => {
    clearWindowContexts()
    clearTabContexts()
  }

  // The close button prevents the default of the mouse press, which leaves the focus where it was.
  return (
    <Surface
      look="tab"
      className="sharing-pill"
      data-on={on}
      layoutId="sharing-pill"
      transition={appearances.TRANSITION}
    >
      <button type="button" onClick={toggleTabConnector}>
        <span className="sharing-pictures">{pictures.slice(0, MAX_PICTURES)}</span>
        <OneLine>{sharingPillLabel({ windows, tabs }, isChromeConnected)}</OneLine>
      </button>
      <IconButton
        place="mark"
        icon={icons.close}
        label="Stop sharing"
        onMouseDown={(event) => event.preventDefault()}
        onClick={stopSharing}
      />
    </Surface>
  )
}
