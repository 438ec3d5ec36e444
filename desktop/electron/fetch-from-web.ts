import { Readable } from 'node:stream'
import { net } from 'electron'

const WITHOUT_BODY = [204, 205, 304]

/** Electron's own would read local files as well, and send the cookies that sign-in pages have left in the app. */
export const fetchFromWeb: typeof fetch = async (input, init) => {
  const request = new Request(input, { credentials: 'omit', ...init })
  if (!/^https?:/.test(request.url)) throw new TypeError(`Not a web address: ${request.url}`)
  return request.redirect === 'manual' ? fetchOnce(request) : net.fetch(request)
}

/** Answers a redirect, at which `net.fetch` fails unless it is to follow. */
async function fetchOnce(request: Request): Promise<Response> {
  const { method, url, signal } = request
  const body = Buffer.from(await request.arrayBuffer())
  signal.throwIfAborted()
  const { promise, resolve, reject } = Promise.withResolvers<Response>()
  const headers = Object.fromEntries(request.headers)
  const asking = net.request({ method, url, headers, credentials: 'omit', redirect: 'manual' })
  signal.addEventListener('abort', () => {
    reject(signal.reason)
    asking.abort()
  })
  asking.on('redirect', (status, _method, location) => resolve(new Response(null, { status, headers: { location } })))
  asking.on('response', (answer) => {
    const { statusCode: status, statusMessage: statusText } = answer
    const content = WITHOUT_BODY.includes(status) ? null : Readable.toWeb(answer as unknown as Readable)
    const fields = Object.entries(answer.headers).map(([name, value]): [string, string] => [name, String(value)])
    resolve(new Response(content as ReadableStream | null, { status, statusText, headers: fields }))
  })
  asking.on('error', reject) // also after a redirect, which is then answered already
  if (body.length > 0) asking.write(body)
  asking.end()
  return promise
}
