/** Small parts of the rows that list connectors. */
import { useRef } from 'react'
import { Button, icons, Menu, MenuRow, StatusDot } from '../kit/index.ts'
import { useSessionStore } from '../stores.ts'
import { describeMcpState, type McpConnection } from './mcp-state.ts'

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
  const { retryMcp } = useSessionStore.getState()
  return (
    <Button
      kind="accent"
      size="small"
      icon={icons.retry}
      title={errorMessage ?? 'Retry connection'}
      onClick={(event) => {
        event.stopPropagation()
        void retryMcp(serverId)
      }}
    >
      Retry
    </Button>
  )
}

type DisconnectContextMenuProps = {
  /** Where the pointer was, in the window. */
  pos: { x: number; y: number }
  onDisconnect: () => void
  onClose: () => void
}

export function DisconnectContextMenu({ pos, onDisconnect, onClose }: DisconnectContextMenuProps) {
  const pointer = useRef<HTMLSpanElement>(null)
  return (
    <>
      <span ref={pointer} style={{ position: 'fixed', left: pos.x, top: pos.y }} />
      <Menu
        open
        onClose={onClose}
        trigger={pointer}
        place={{ side: 'below', align: 'start', gap: 0 }}
        label="Connector"
      >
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
