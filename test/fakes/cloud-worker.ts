/**
 * The cloud worker's copy of what users have on their computers. It lasts as long as its process and outlives the apps. Started by
 * itself it prints the address to which apps are led by `TARVIO_WORKER_URL`, and so lets anybody watch two of them.
 */
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import type { Answer, Call, startOutside } from './outside.ts'

const KEY_FIELDS = {
  chats: 'chat_id',
  messages: 'message_id',
  agents: 'agent_id',
  skills: 'skill_id',
  memories: 'memory_id',
}
const PAGE_SIZE = 100
const ALLOWED = {
  'access-control-allow-origin': 'http://tarvio.localhost',
  'access-control-allow-methods': 'GET, POST, PUT',
  'access-control-allow-headers': 'authorization, content-type',
}

type Resource = keyof typeof KEY_FIELDS
type Row = Record<string, unknown> & { updated_at: number }
type Account = Record<Resource, Rows> & {
  settings: { settings: string; updated_at: number } | null
  heartbeats: unknown[]
}

class Rows extends Map<string, Row> {
  newest = 0

  override set(key: string, row: Row) {
    this.newest = Math.max(this.newest, row.updated_at)
    return super.set(key, row)
  }
}

export class CloudWorker {
  readonly #accounts = new Map<string, Account>()
  /** With which status a request goes wrong, or that it is never answered. */
  disturb: (call: Call) => number | 'silent' | undefined = () => undefined

  constructor(service: Pick<Awaited<ReturnType<typeof startOutside>>, 'on'>) {
    const serve = (route: string, answer: (account: Account, call: Call) => object) => {
      service.on(`OPTIONS ${route.split(' ')[1]}`, (_call, response) => void response.writeHead(204, ALLOWED).end())
      service.on(route, this.#answer(answer))
    }
    for (const resource of Object.keys(KEY_FIELDS) as Resource[]) {
      serve(`POST sync/${resource}`, (account, { body }) => {
        for (const row of (body as { items: Row[] }).items) keep(account[resource], row, KEY_FIELDS[resource])
        return { ok: true }
      })
      serve(`GET sync/${resource}`, (account, { url }) => readPage(account[resource], url))
    }
    serve('GET sync/settings', ({ settings: item }) => ({ ok: true, item }))
    serve('PUT sync/settings', (account, { body }) => {
      const record = body as NonNullable<Account['settings']>
      const updatedAt = Math.min(record.updated_at, Date.now())
      if (updatedAt >= (account.settings?.updated_at ?? 0)) account.settings = { ...record, updated_at: updatedAt }
      return { ok: true, item: account.settings }
    })
    serve('POST sync/devices/heartbeat', ({ heartbeats }, { body }) => {
      heartbeats.push(body)
      return { ok: true }
    })
  }

  /** What the cloud holds of a user. */
  of(userId: string): Account {
    const account = this.#accounts.get(userId) ?? {
      chats: new Rows(),
      messages: new Rows(),
      agents: new Rows(),
      skills: new Rows(),
      memories: new Rows(),
      settings: null,
      heartbeats: [],
    }
    this.#accounts.set(userId, account)
    return account
  }

  #answer(answer: (account: Account, call: Call) => object): Answer {
    return (call, response) => {
      const disturbance = this.disturb(call)
      if (disturbance === 'silent') return
      const userId = readUserId(call.headers.authorization)
      const status = disturbance ?? (userId ? 200 : 401)
      response.writeHead(status, { 'content-type': 'application/json', ...ALLOWED })
      response.end(JSON.stringify(status === 200 ? answer(this.of(userId!), call) : { ok: false }))
    }
  }
}

/** A row that had to wait would be passed over by `since`, so each that is taken becomes the newest. */
function keep(rows: Rows, row: Row, keyField: string) {
  const key = row[keyField] as string
  const updatedAt = Math.min(row.updated_at, Date.now())
  if (updatedAt < (rows.get(key)?.updated_at ?? 0)) return
  rows.set(key, { ...row, updated_at: Math.max(updatedAt, rows.newest + 1) })
}

function readPage(rows: Rows, url: string) {
  const query = new URL(url, 'http://worker').searchParams
  const after = Number(query.get('cursor') ?? query.get('since'))
  const later = [...rows.values()]
    .filter((row) => row.updated_at > after)
    .sort((one, other) => one.updated_at - other.updated_at)
  const items = later.slice(0, Number(query.get('limit') ?? PAGE_SIZE))
  return { ok: true, items, cursor: items.length < later.length ? `${items.at(-1)!.updated_at}` : null }
}

/** null without a token that still holds. */
function readUserId(authorization = ''): string | null {
  try {
    const claims: unknown = JSON.parse(Buffer.from(authorization.split('.')[1]!, 'base64url').toString())
    if (!isRecord(claims) || !isNumber(claims.exp) || claims.exp * 1_000 < Date.now()) return null
    return isText(claims.sub) ? claims.sub : null
  } catch {
    return null
  }
}

// Not awaited: that file needs this one in turn.
if (import.meta.main) {
  void import('./hosted-service.ts').then(async ({ startHostedService }) => {
    console.log((await startHostedService()).base)
  })
}
