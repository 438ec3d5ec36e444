const REDIRECTS = [301, 302, 303, 307, 308]
const MAX_REDIRECTS = 5

/** For requests with headers that the user has given: led to another server, `fetch` would take their keys along. */
export function fetchWithinServer(send: typeof fetch): typeof fetch {
  return async (url, options) => {
    const first = new URL(String(url))
    let address = first
    for (let redirects = 0; ; redirects++) {
      const response = await send(address.href, { ...options, redirect: 'manual' })
      const location = response.headers.get('location')
      if (!location || !REDIRECTS.includes(response.status)) return response
      await response.body?.cancel()
      address = new URL(location, address)
      if (first.protocol === 'https:') address.protocol = 'https:' // behind a proxy, many servers take themselves to be without it
      if (address.host !== first.host || redirects === MAX_REDIRECTS) {
        throw new Error(`The MCP server leads to ${address.origin}. If you trust that one, enter its address instead.`)
      }
    }
  }
}
