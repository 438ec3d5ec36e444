/*
 * Draws the shown connectors as a row of small pictures inside one button, which opens the
 * connectors popover. The session store holds both the connectors and whether the popover is open;
 * the button's ref gives the popover its anchor.
 */
import { useMemo, useRef } from 'react'
import { useConnectorPictures } from '../../connectors/icons/use-connector-icon-source.ts'
import { LogoOrLetter } from '../../kit/index.ts'
import { OnceOpened } from '../../shell/once-opened.tsx'
import { ConnectorsPopover } from '../../shell/parts.ts'
import { useSessionStore } from '../../stores.ts'
import { type ShownConnector, shownConnectors } from './shown-connectors.ts'
import './connector-icons.css'

/** Tells what is connected and opens the list of connectors. */
export function ConnectorIcons() {
  const row = useRef<HTMLButtonElement>(null)
  const connectors = useSessionStore((state) => state.connectors)
  // A click toggles only while this is false. While the popover is open, the button leaves closing
  // to others, so that one click cannot close and reopen it.
  const isOpen = useSessionStore((state) => state.connectorsPopoverOpen)
  const { toggleConnectorsPopover } = useSessionStore.getState()
  // The list is worked out again only when the connectors change, not when the popover opens or
  // closes.
  const { visible, more } = useMemo(() => shownConnectors(connectors), [connectors])
  return (
    <>
      <button
        ref={row}
        type="button"
        className="connector-icons"
        aria-label="Open connectors"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => isOpen || toggleConnectorsPopover()}
      >
        {visible.map((connector, index) => (
          <StatusBarConnector key={connector.id} connector={connector} level={visible.length - index} />
        ))}
        <span>+{more || ''}</span>
      </button>
      <OnceOpened open={isOpen}>
        <ConnectorsPopover anchorRef={row} />
      </OnceOpened>
    </>
  )
}

/** Its picture, or its first letter where there is none. */
function StatusBarConnector({ connector, level }: { connector: ShownConnector; level: number }) {
  // The level becomes the z-index. Three icons get 3, 2 and 1, so an earlier one lies above a
  // later one where they overlap.
  const { id, name, connected, iconUrl } = connector
  const pictures = useConnectorPictures(id, iconUrl)
  return (
    <span className="connector-icon" data-connected={connected} title={name} style={{ zIndex: level }}>
      <LogoOrLetter pictures={pictures} name={name} size={16} alt={name} />
    </span>
  )
}
