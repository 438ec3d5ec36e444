import { type ComponentType, type RefObject, useMemo, useRef, useState } from 'react'
import { useSessionStore } from '../../stores.ts'
import { type ShownConnector, shownConnectors } from './shown-connectors.ts'
import './connector-icons.css'

type ConnectorIconsProps = { Popover: ComponentType<{ anchorRef: RefObject<HTMLElement | null> }> }

/** Tells what is connected and opens the list of connectors. */
export function ConnectorIcons({ Popover }: ConnectorIconsProps) {
  const row = useRef<HTMLButtonElement>(null)
  const connectors = useSessionStore((state) => state.connectors)
  const isOpen = useSessionStore((state) => state.connectorsPopoverOpen)
  const { toggleConnectorsPopover } = useSessionStore.getState()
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
      <Popover anchorRef={row} />
    </>
  )
}

/** Its picture, or its first letter where there is none. */
function StatusBarConnector({ connector, level }: { connector: ShownConnector; level: number }) {
  const { name, connected, iconUrl } = connector
  const [failedUrl, setFailedUrl] = useState<string | null>(null)
  return (
    <span className="connector-icon" data-connected={connected} title={name} style={{ zIndex: level }}>
      {iconUrl && iconUrl !== failedUrl ? (
        <img src={iconUrl} alt={name} onError={() => setFailedUrl(iconUrl)} />
      ) : (
        name.charAt(0).toUpperCase() || '?'
      )}
    </span>
  )
}
