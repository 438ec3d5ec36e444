/*
 * Draws the popover that lists connectors and lets the user connect, renew, retry or disconnect
 * them. The list reads connector states, server statuses and the ids awaited in the browser from
 * two stores, has them turned into rows, and draws those without judging states itself. Presses go
 * back to the stores, whose changes then produce new rows. One context menu is shared by the whole
 * list: a row reports where it was asked for, and the list remembers the row's id and that place.
 */
import { type MouseEvent, type RefObject, useEffect, useMemo, useState } from 'react'
import { CONNECTOR_CATALOG, findConnector } from '../../window-bridge/connector-catalog.ts'
import { Button, IconButton, icons, ListRow, LogoOrLetter, MenuDivider, Popover, StatusDot } from '../kit/index.ts'
import { useConnectorLinks, useSessionStore } from '../stores.ts'
import { ConnectFailure } from './connect-failure.tsx'
import { type ConnectorRow, listConnectorRows, type RowEnd } from './connector-rows.ts'
import { useConnectorPictures } from './icons/use-connector-icon-source.ts'
import { DisconnectContextMenu, McpRetryButton, McpStateDot, MoreConnectorsButton } from './mcp-widgets.tsx'
import './connectors-popover.css'

/** Everything that the chat and the agents reach through connectors. */
export function ConnectorsPopover({ anchorRef }: { anchorRef: RefObject<HTMLElement | null> }) {
  const isOpen = useSessionStore((state) => state.connectorsPopoverOpen)
  // Read without subscribing, as these are actions and their change need not redraw the popover.
  const { closeConnectorsPopover, openConnectorMarketplace } = useSessionStore.getState()
  const showMore = () => {
    // The popover is closed first, so that it does not stay open over the marketplace.
    closeConnectorsPopover()
    openConnectorMarketplace()
  }
  return (
    <Popover
      open={isOpen}
      onClose={closeConnectorsPopover}
      trigger={anchorRef}
      place={{ side: 'above', align: 'end', gap: 10 }}
      width={272}
      maxHeight={360}
      label="Connectors"
      heading="Connectors"
      footer={
        <>
          <ConnectFailure />
          <MoreConnectorsButton onOpen={showMore} />
        </>
      }
    >
      <ConnectorList />
    </Popover>
  )
}

/** A button, or where the pointer is. */
type Place = HTMLElement | { x: number; y: number }

function ConnectorList() {
  // Three narrow selectors instead of one object: a fresh object from a selector would differ on
  // each read, and the memo below relies on unchanged references.
  const connectors = useSessionStore((state) => state.connectors)
  const mcpStatusById = useSessionStore((state) => state.mcpStatusById)
  const awaitingBrowser = useConnectorLinks((state) => state.awaitingBrowser)
  // Holds the id, not the row, so the menu still acts on the right connector when the rows are
  // rebuilt while it is open.
  const [menu, setMenu] = useState<{ id: string; at: Place } | null>(null)
  const { first, others } = useMemo(
    () => listConnectorRows({ connectors, mcpStatusById, awaitingBrowser, catalog: CONNECTOR_CATALOG }),
    [connectors, mcpStatusById, awaitingBrowser],
  )

  // The user may come back from the browser, where an app was connected.
  useEffect(() => {
    // Looks once on mount and again whenever the window gains focus. This works beside the timed
    // polls, so a connection finished after their two minutes is still noticed.
    const sync = () => void useSessionStore.getState().syncPipedreamConnectors()
    sync()
    addEventListener('focus', sync)
    // It has to be the same function that was added, or the listener would outlive the list.
    return () => removeEventListener('focus', sync)
  }, [])

  // The divider parts connected services from those still on offer. With only servers and apps in
  // front, or nothing left to connect, it is left out.
  const hasConnectedService = first.some(({ id }) => findConnector(id))
  const drawRow = (row: ConnectorRow) => <Row key={row.id} row={row} onMenu={(at) => setMenu({ id: row.id, at })} />
  return (
    <div className="connector-rows">
      {first.map(drawRow)}
      {hasConnectedService && others.length > 0 && <MenuDivider />}
      {others.map(drawRow)}
      {menu && (
        <DisconnectContextMenu
          at={menu.at}
          onDisconnect={() => useConnectorLinks.getState().disconnect(menu.id)}
          onClose={() => setMenu(null)}
        />
      )}
    </div>
  )
}

/**
 * The menu opens by a right click, at the pointer, or by the button, which passes itself as the
 * anchor.
 */
function Row({ row, onMenu }: { row: ConnectorRow; onMenu: (at: Place) => void }) {
  const { id, name, detail, iconUrl, connection, canDisconnect, end } = row
  const pictures = useConnectorPictures(id, iconUrl)
  const openMenu = (event: MouseEvent) => {
    // A row that cannot be disconnected returns before `preventDefault`, so a right click there
    // keeps its default behavior.
    if (!canDisconnect) return
    event.preventDefault()
    onMenu({ x: event.clientX, y: event.clientY })
  }
  // False for a row that cannot be disconnected, which also keeps it out of both places below.
  const more = canDisconnect && (
    <IconButton
      place="row"
      icon={icons.more}
      label={`More of ${name}`}
      aria-haspopup="menu"
      onClick={({ currentTarget }) => onMenu(currentTarget)}
    />
  )
  // Beside a retry or renew button the menu button is drawn in the trailing part, next to it.
  // Otherwise it goes to the row's `actions`.
  const hasButton = end.kind === 'retry' || end.kind === 'renew'
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button at the end of the row opens the same menu.
    <div onContextMenu={openMenu}>
      <ListRow
        picture={<LogoOrLetter look="badge" size={20} pictures={pictures} name={name} />}
        title={name}
        {...(detail && { detail })}
        trailing={
          <>
            {connection && <McpStateDot mcpServerUrl={id} {...connection} />}
            <End id={id} name={name} end={end} />
            {hasButton && more}
          </>
        }
        {...(more && !hasButton && { actions: more })}
      />
    </div>
  )
}

function End({ id, name, end }: { id: string; name: string; end: RowEnd }) {
  // Selects a boolean, so a change of `opening` redraws just the ends for which it flips.
  const isOpening = useConnectorLinks((state) => state.opening === id)
  const { connectService } = useConnectorLinks.getState()
  switch (end.kind) {
    case 'connected':
      return <span>Connected</span>
    // This kind comes from catalog services alone, never from servers or apps, which is why the
    // lookup by id is asserted to succeed.
    case 'connect':
      return (
        <Button
          size="small"
          kind="accent"
          aria-label={`Connect ${name}`}
          busy={isOpening && 'Opening…'}
          onClick={() => void connectService(findConnector(id)!)}
        >
          Connect
        </Button>
      )
    case 'retry':
      return <McpRetryButton serverId={id} errorMessage={end.reason} />
    // Serves services and apps alike, since `renew` tells them apart by the id. The reason is
    // shown as the title.
    case 'renew':
      return (
        <IconButton
          place="row"
          icon={icons.warning}
          weight="fill"
          tone="caution"
          label={`Connect ${name} again`}
          title={end.reason}
          onClick={() => void useConnectorLinks.getState().renew(id)}
        />
      )
    case 'idle':
      return (
        <span className="connector-idle" role="img" aria-label="Disconnected">
          <StatusDot state="idle" />
        </span>
      )
    // The server is still connecting or authenticating; the state dot beside it carries that news,
    // as such a row has its `connection` set.
    case 'none':
      return null
  }
}
