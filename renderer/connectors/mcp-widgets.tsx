/** Small parts of the rows that list connectors. */
import { useRef } from 'react'
import { Button, icons, Menu, MenuRow, StatusDot } from '../kit/index.ts'
import { useSessionStore } from '../stores.ts'
import { describeMcpState, type McpConnection } from './mcp-state.ts'

/**
 * Draws nothing when the address is empty, even if the other fields would describe a connection.
 * The state's text is not written beside the dot, so it goes into the label and the tooltip.
 */
export function McpStateDot({ mcpServerUrl, ...connection }: McpConnection & { mcpServerUrl: string }) {
  const state = mcpServerUrl ? describeMcpState(connection) : null
  if (!state) return null
  return (
    <span role="img" aria-label={state.text} title={state.text}>
      <StatusDot state={state.dot} pulsing={state.pulsing} />
    </span>
  )
}

/** How the new attempt goes shows in the dot. */
export function McpRetryButton({ serverId, errorMessage }: { serverId: string; errorMessage?: string | undefined }) {
  // Read once and not subscribed to: the button needs the action only and is not drawn again when
  // the store changes.
  const { retryMcp } = useSessionStore.getState()
  return (
    <Button
      kind="accent"
      size="small"
      icon={icons.retry}
      title={errorMessage ?? 'Retry connection'}
      onClick={(event) => {
        // Keeps the click from handlers on the elements around the button, so that a retry does
        // not also count as a click on them.
        event.stopPropagation()
        void retryMcp(serverId)
      }}
    >
      Retry
    </Button>
  )
}

type DisconnectContextMenuProps = {
  /** The button that opened it, or where the pointer was in the window. */
  at: HTMLElement | { x: number; y: number }
  onDisconnect: () => void
  onClose: () => void
}

export function DisconnectContextMenu({ at, onDisconnect, onClose }: DisconnectContextMenuProps) {
  // An element is its own anchor. For a point the ref starts as null, and the empty span below,
  // fixed at the coordinates, fills it once it is mounted. `useRef` takes its argument on the
  // first render only, so another element passed later is not taken up while the menu stays
  // mounted.
  const opener = useRef(at instanceof HTMLElement ? at : null)
  return (
    <>
      {'x' in at && <span ref={opener} style={{ position: 'fixed', left: at.x, top: at.y }} />}
      <Menu open onClose={onClose} trigger={opener} place={{ side: 'below', align: 'start', gap: 0 }} label="Connector">
        <MenuRow danger label="Disconnect" onChoose={onDisconnect} />
      </Menu>
    </>
  )
}

/** For the footer of a pop-up. */
export function MoreConnectorsButton({ onOpen }: { onOpen: () => void }) {
  return (
    <Button kind="text" onClick={onOpen}>
      More connectors
    </Button>
  )
}
