/** Where the icon of each service lies. A map is filled once and then only read, so a page can hold on to it. */
import type { PipedreamApp } from '../../../window-bridge/connectors.ts'
import { connectorIconKeys } from './icon-keys.ts'

export type IconMap = ReadonlyMap<string, string>

/** By the service's id or slug. */
export type Pictures = Readonly<Record<string, string>>

/** Later pictures take the place of earlier ones, under all names of the service. */
export function createSeedIconCache(...pictures: Pictures[]): IconMap {
  const cache = new Map<string, string>()
  for (const [slug, address] of pictures.flatMap(Object.entries)) indexIcon(cache, slug, address)
  return cache
}

export function withIconsOfApps(icons: IconMap, apps: readonly PipedreamApp[]): IconMap {
  const cache = new Map(icons)
  for (const { name_slug, img_src } of apps) indexIcon(cache, name_slug, img_src)
  return cache
}

export function getConnectorIcon(slug: string, icons: IconMap): string | null {
  for (const key of connectorIconKeys(slug)) {
    const address = icons.get(key)
    if (address) return address
  }
  return null
}

function indexIcon(cache: Map<string, string>, slug: string, address = '') {
  if (address) for (const key of connectorIconKeys(slug)) cache.set(key, address)
}
