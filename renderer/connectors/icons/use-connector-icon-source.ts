import { useEffect } from 'react'
import { useConnectorIcons, useIconSources } from '../../stores.ts'
import { getConnectorIcon } from './icon-cache.ts'

/** The picture of a service that Tarvio connects itself; empty for any other. */
export function useConnectorIconSource(connectorId: string): string {
  const source = useIconSources((state) => state.sources[connectorId]) ?? ''
  useEffect(() => void useIconSources.getState().normalize(connectorId), [connectorId])
  return source
}

/** For a `LogoOrLetter`: `iconUrl` is what the connector itself brings. */
export function useConnectorPictures(connectorId: string, iconUrl: string | null | undefined) {
  const builtIn = useConnectorIconSource(connectorId)
  const known = useConnectorIcons((state) => getConnectorIcon(connectorId, state.iconMap))
  return [iconUrl, builtIn, known]
}
