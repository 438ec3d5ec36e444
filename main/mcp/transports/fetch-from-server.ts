import { withoutKey } from '../../redact-secrets.ts'

const REDIRECTS = [301, 302, 303, 307, 308]
const MAX_REDIRECTS = 5

/**
 * For a server that may be sent keys. Its refusals, which models read, may repeat them. With `staysThere` no redirect is followed
 * to another server, which would get them, too.
 */
export function fetchFromServer(send: typeof fetch, keys: string[], staysThere: boolean): typeof fetch {
  return async (url, options) => {
    const response = await follow(new URL(String(url)), staysThere, (address) =>
      send(address, { ...options, redirect: 'manual' }),
    )
    if (response.ok) return response
    const read = response.text.bind(response)
    return Object.assign(response, { text: async () => keys.reduce(withoutKey, await read()) })
  }
}

/** Each time with the whole request: by itself, `fetch` would often only read what stands at the new address. */
async function follow(
  first: URL,
  staysThere: boolean,
  request: (address: string) => Promise<Response>,
): Promise<Response> {
  let address = first
  for (let redirects = 0; ; redirects++) {
    const response = await request(address.href)
    const location = response.headers.get('location')
    if (!location || !REDIRECTS.includes(response.status)) return response
    await response.body?.cancel()
    address = new URL(location, address)
    const isSameServer = address.host === first.host
    // Behind a proxy, many servers take themselves to be without https.
    if (isSameServer && first.protocol === 'https:') address.protocol = 'https:'
    if ((staysThere && !isSameServer) || redirects === MAX_REDIRECTS) {
      throw new Error(`The MCP server leads to ${address.origin}. If you trust that one, enter its address instead.`)
    }
  }
}
