import { withoutKey } from '../../redact-secrets.ts'

const REDIRECTS = [301, 302, 303, 307, 308]
const MAX_REDIRECTS = 5

/**
 * For a server that is sent keys. Its refusals, which models read, may repeat them. With `staysThere` a redirect is followed
 * within the server alone: to another one, `fetch` would take along all headers but the usual ones.
 */
export function fetchFromServer(send: typeof fetch, keys: string[], staysThere: boolean): typeof fetch {
  const ask = staysThere ? fetchWithinServer(send) : send
  return async (url, options) => {
    const response = await ask(url, options)
    if (response.ok) return response
    const read = response.text.bind(response)
    return Object.assign(response, { text: async () => keys.reduce(withoutKey, await read()) })
  }
}

function fetchWithinServer(send: typeof fetch): typeof fetch {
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
