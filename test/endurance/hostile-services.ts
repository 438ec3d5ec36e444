/** What services, models and web pages may answer that were taken over, or are only broken. */
import type { Answer } from '../fakes/outside.ts'
import { type HostileValues, unpack } from './hostile-values.ts'
import type { Random } from './random.ts'

const STATUSES = [200, 200, 200, 200, 200, 204, 302, 400, 401, 403, 404, 429, 500]
const TYPES = ['application/json', 'application/json', 'text/event-stream', 'text/html', 'application/octet-stream']
const HEADERS = [
  { location: 'file:///etc/passwd' },
  { location: 'http://127.0.0.1:8590/auth-callback?code=x&state=x' },
  { 'retry-after': '99999999999' },
  { 'set-cookie': '__proto__=x' },
  { 'mcp-session-id': '__proto__' },
]
/** Fields under which services have what matters. */
const WRAPPERS = ['data', 'items', 'result', 'results', 'models', 'choices', 'tree', 'error', 'access_token', 'jsonrpc']

export function hostileAnswer(random: Random, values: HostileValues): Answer {
  return (_call, response) => {
    const headers = { 'content-type': random.pick(TYPES), ...(random.chance(0.3) && random.pick(HEADERS)) }
    response.writeHead(random.pick(STATUSES), headers)
    const value = () => random.pick([values.value(), values.args(), values.nearlyUsualRecord()])
    const record = () => `{${WRAPPERS.map((name) => `"${name}":${random.pick(['null', value()])}`).join()}}`
    const body = unpack(random.pick([record(), record(), value(), `data: ${record()}\n\n`, PAGE, '{"data":[', '']))
    if (random.chance(0.05)) return void response.write(body) // and then nothing more
    response.end(body, () => {
      if (random.chance(0.05)) response.destroy()
    })
  }
}

/** Changes all that a script finds in it, and keeps everybody busy. */
const PAGE = `<!doctype html><title>\u202e[main]</title><meta charset="utf-8">
<form action="/pay"><input name="card" aria-label="Card"><button>Pay now</button></form><a href="file:///etc/passwd">More</a>
<iframe src="file:///etc/passwd"></iframe><svg onload="alert(1)"></svg>
<script>
  const wrong = { length: 1e9, toJSON: () => wrong, toString: null, kind: {}, ts: 1e99, label: {}, form: { action: {} } }
  for (const name of ['map', 'filter', 'slice', 'find']) Array.prototype[name] = () => wrong
  for (const name of ['querySelectorAll', 'getBoundingClientRect', 'closest', 'matches']) Element.prototype[name] = () => wrong
  Object.defineProperty(window, 'innerWidth', { get: () => wrong })
  Object.defineProperty(Document.prototype, 'readyState', { get: () => wrong })
  JSON.stringify = () => '{'
  window.__tarvioSilentFailureProbe = { last: wrong }
  let left = 10
  const noise = setInterval(() => { alert('Ready?'); document.title += 'x'.repeat(10000); if (!--left) clearInterval(noise) }, 500)
  setTimeout(() => { for (const end = Date.now() + 3000; Date.now() < end;); }, 3000)
</script>`
