/*
 * Draws the small icons that tell what a piece of work touched. The strip drops code entries and
 * hands the rest to single icons, which choose by kind between a connector's picture, a web symbol
 * and a code symbol. A connector's picture is looked up in three stores, so it is redrawn when one
 * of them learns a better source.
 */
import { icons, LogoOrLetter } from '../../kit/index.ts'
import { useConnectorIcons, useIconSources, useSessionStore } from '../../stores.ts'
import { picturesOfConnector, type ShownIcon } from './activity-icons.ts'
import './activity-icon.css'

type ActivityIconProps = { icon: ShownIcon; compact?: boolean }

/** What a piece of work had to do with: a service, the web or code. */
export function ActivityIcon({ icon: { kind, label, connectorId }, compact = false }: ActivityIconProps) {
  // The code symbol is drawn 2 smaller than the others: 14 instead of 16, or 13 instead of 15 when
  // compact.
  const size = compact ? 15 : 16
  return (
    <span className="activity-icon" data-compact={compact} title={label} role="img" aria-label={label}>
      {kind === 'connector' && <ConnectorPicture connectorId={connectorId} label={label} size={size} />}
      {kind === 'web' && <icons.language size={size} />}
      {kind !== 'connector' && kind !== 'web' && <icons.code size={size - 2} />}
    </span>
  )
}

type PictureProps = { connectorId: string | undefined; label: string; size: number }

function ConnectorPicture({ connectorId, label, size }: PictureProps) {
  const connectors = useSessionStore((state) => state.connectors)
  const builtIn = useIconSources((state) => state.sources)
  const iconMap = useConnectorIcons((state) => state.iconMap)
  // Without an id there are no candidates, and `LogoOrLetter` gets an empty list.
  const pictures = connectorId ? picturesOfConnector(connectorId, { connectors, builtIn, icons: iconMap }) : []
  return <LogoOrLetter letterless pictures={pictures} name={label} size={size} />
}

/** Code is left out: every agent works with it. */
export function ActivityIconStrip({ icons, compact }: { icons: readonly ShownIcon[]; compact?: boolean }) {
  // A kind that is not known here passes this filter and is then drawn with the code symbol.
  const shown = icons.filter(({ kind }) => kind !== 'code')
  // Returns nothing rather than an empty wrapper when code was all there was.
  if (!shown.length) return null
  return (
    <span className="activity-icons">
      {shown.map((icon) => (
        <ActivityIcon key={icon.key} icon={icon} {...(compact && { compact })} />
      ))}
    </span>
  )
}
