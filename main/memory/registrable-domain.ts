import { getDomain } from 'tldts'

/** The part of an address that its owner has registered, such as "example.co.uk"; null when it has none. */
export function normalizeRegistrableDomain(text: string): string | null {
  const host = hostOf(text.trim())?.trim().toLowerCase().replace(/\.$/, '')
  if (!host || host === 'localhost') return null
  return getDomain(host, { allowPrivateDomains: true })?.toLowerCase() ?? null
}

function hostOf(address: string): string | null {
  if (!address) return null
  const url = URL.parse(address) ?? URL.parse(`https://${address}`)
  return url && /^https?:$/.test(url.protocol) ? url.hostname : null
}
