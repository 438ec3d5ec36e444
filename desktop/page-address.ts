/** One page serves all windows; the query of its address tells it which one it is. */
export function pageAddress(page: string, query: Record<string, string>): string {
  const address = new URL(page)
  for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value)
  return address.href
}

/** `packagedPage` is the host's own address of the built page; a development server may stand in its place. */
export function isOwnPage(url: string, packagedPage: string, devAddress?: string): boolean {
  if (!URL.canParse(url)) return false
  const { origin, protocol } = new URL(url)
  if (devAddress) return origin === new URL(devAddress).origin
  return url.split(/[?#]/)[0] === packagedPage || url === 'about:blank' || protocol === 'devtools:'
}
