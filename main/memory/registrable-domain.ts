import { createRequire } from 'node:module'

/** With it comes the list of all domains under which names can be registered, which most starts of the app do without. */
const require = createRequire(import.meta.url)
const loadDomains = () => require('tldts') as typeof import('tldts')

/** The part of an address that its owner has registered, such as "example.co.uk"; null when it has none. */
export function normalizeRegistrableDomain(text: string): string | null {
  const host = hostOf(text.trim())?.trim().toLowerCase().replace(/\.$/, '')
  if (!host || host === 'localhost') return null
  return loadDomains().getDomain(host, { allowPrivateDomains: true })?.toLowerCase() ?? null
}

function hostOf(address: string): string | null {
  if (!address) return null
  const url = URL.parse(address) ?? URL.parse(`https://${address}`)
  return url && /^https?:$/.test(url.protocol) ? url.hostname : null
}
