/*
 * Draws the three kinds of cards in the marketplace: apps, featured MCP servers and the user's own
 * servers. All go through `ConnectorCard`, which lays out picture, name, status and an optional
 * action. The cards keep no state of their own; what a press does is handed in by the page.
 */
import { memo, type ReactNode } from 'react'
import type { ConnectorState, PipedreamApp } from '../../../window-bridge/connectors.ts'
import type { FeaturedMcpConnectorItem } from '../../../window-bridge/mcp-servers.ts'
import { Button, Card, IconButton, icons, LogoOrLetter, OneLine } from '../../kit/index.ts'
import { useConnectorIcons } from '../../stores.ts'
import { getConnectorIcon } from '../icons/icon-cache.ts'
import { FALLBACK_ICON_URLS } from '../icons/pictures.ts'
import './connector-cards.css'

type ConnectorCardProps = {
  /**
   * Gaps are allowed, so callers can list a picture that may be missing without filtering.
   */
  pictures: readonly (string | null | undefined)[]
  name: string
  status: ReactNode
  /** What a press on the card does, with its name. */
  label?: string
  /**
   * Needs `label` beside it, as the two are passed on together. Without `onOpen` the card itself
   * can't be pressed, and a label would be dropped.
   */
  onOpen?: (() => void) | undefined
  /** Shows with the pointer or the focus on the card. */
  action?: ReactNode
}

function ConnectorCard({ pictures, name, status, label, onOpen, action }: ConnectorCardProps) {
  return (
    <Card {...(onOpen && { onOpen, label: label! })}>
      <div className="connector-card">
        <LogoOrLetter pictures={pictures} name={name} size={26} />
        <h4>
          <OneLine>{name}</OneLine>
        </h4>
        <div>{status}</div>
        {action}
      </div>
    </Card>
  )
}

/** The card around it does the same for the keyboard. */
function ConnectButton({ busy = false, onClick }: { busy?: boolean; onClick: () => void }) {
  // Taken out of the Tab order, so the keyboard stops once per card and not twice.
  return (
    <Button size="small" kind="offer" tabIndex={-1} busy={busy && 'Opening…'} onClick={onClick}>
      Connect
    </Button>
  )
}

type AppCardProps = {
  app: PipedreamApp
  connected: boolean
  /** The browser is about to open for it. */
  opening: boolean
  /**
   * Both callbacks receive the app, so one function can serve all cards. A closure made for each
   * card at each drawing would differ every time and defeat `memo`.
   */
  onConnect: (app: PipedreamApp) => void
  onDisconnect: (app: PipedreamApp) => void
}

/** There may be thousands, and a key in the search draws only those anew that change. */
export const AppCard = memo(function AppCard({ app, connected, opening, onConnect, onDisconnect }: AppCardProps) {
  const { name, name_slug, img_src } = app
  // The slug is looked up here exactly as it stands, without the other spellings that
  // `getConnectorIcon` tries.
  const pictures = [img_src, FALLBACK_ICON_URLS[name_slug]]
  const connect = () => onConnect(app)
  // An app that isn't connected can be pressed anywhere on its card. A connected one gets no
  // `onOpen`, so a stray press does nothing and only the button disconnects.
  if (!connected) {
    const button = <ConnectButton busy={opening} onClick={connect} />
    return <ConnectorCard pictures={pictures} name={name} status={button} label={`Connect ${name}`} onOpen={connect} />
  }
  const disconnect = (
    <IconButton
      place="row"
      icon={icons.disconnect}
      label={`Disconnect ${name}`}
      title="Disconnect"
      onClick={() => onDisconnect(app)}
    />
  )
  return <ConnectorCard pictures={pictures} name={name} status="Connected" action={disconnect} />
})

export function FeaturedCard({ featured, onOpen }: { featured: FeaturedMcpConnectorItem; onOpen: () => void }) {
  const { name, logoUrl, connected, toolCount } = featured
  // Found by the name people read, not by the id: `Google Sheets` becomes the key `google_sheets`.
  const known = useConnectorIcons((state) => getConnectorIcon(name, state.iconMap))
  // With 3 tools the status reads `Connected · 3 tools`; with 0 the count is left out.
  const tools = toolCount > 0 ? ` · ${countTools(toolCount)}` : ''
  return (
    <ConnectorCard
      pictures={[known, logoUrl]}
      name={name}
      status={connected ? `Connected${tools}` : <ConnectButton onClick={onOpen} />}
      label={`${connected ? 'Set up' : 'Connect'} ${name}`}
      onOpen={onOpen}
    />
  )
}

export function CustomMcpCard({ server, onDelete }: { server: ConnectorState; onDelete: (id: string) => void }) {
  const { id, displayName, iconUrl, mcpState, mcpToolCount = 0 } = server
  // An empty display name falls back to the id as well, so `custom:notes` shows as `notes`. This
  // expects an id with that prefix, which the marketplace page makes sure of by its filter.
  const name = displayName || id.slice('custom:'.length)
  return (
    <ConnectorCard
      pictures={[iconUrl]}
      name={name}
      status={mcpState === 'connected' ? countTools(mcpToolCount) : 'Disconnected'}
      action={
        <IconButton
          place="row"
          icon={icons.remove}
          tone="danger"
          label={`Remove ${name}`}
          title="Remove"
          onClick={() => onDelete(id)}
        />
      }
    />
  )
}

function countTools(count: number) {
  // Only 1 takes the singular, so 0 gives `0 tools`.
  return `${count} tool${count === 1 ? '' : 's'}`
}
