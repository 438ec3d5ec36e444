/** Slack's side of a bot in socket mode, behind the server that stands for the outside world. */
import { setTimeout as wait } from 'node:timers/promises'
import { type WebSocket, WebSocketServer } from 'ws'
import { json, type startOutside } from './outside.ts'

/**
 * Scripts Slack's web API on the outside server and takes web sockets on the same port. The app
 * asks for the socket's address and connects; `tell` then sends an event and waits until its
 * envelope is confirmed, while the app's own posts land in `sent`. One counter serves envelope ids
 * and timestamps, so none of them repeats. The waits poll without a time limit, so an app that
 * never connects or confirms leaves the promise pending.
 */
type Outside = Awaited<ReturnType<typeof startOutside>>
type Sent = { channel: string; text: string; thread_ts?: string }

const CHECK_MS = 20

export function startSlack(outside: Outside) {
  const sent: Sent[] = []
  const confirmed: string[] = []
  const missed: { channel: string; ts: string }[] = []
  let socket: WebSocket | null = null
  let nextTime = 1

  const server = new WebSocketServer({ server: outside.server, path: '/socket' })
  server.on('connection', (connection) => {
    socket = connection
    connection.on('close', () => {
      // An old connection may close after a new one has opened; without the comparison it would
      // take the new one away.
      if (socket === connection) socket = null
    })
    connection.on('message', (data) => confirmed.push(JSON.parse(String(data)).envelope_id))
    connection.send(JSON.stringify({ type: 'hello' }))
  })
  const api = 'POST slack.com/api'
  outside.on(`${api}/auth.test`, json({ ok: true, user_id: 'UBOT', team: 'Garden' }))
  const url = `${outside.base.replace('http', 'ws')}/socket`
  outside.on(`${api}/apps.connections.open`, json({ ok: true, url }))
  outside.on(`${api}/chat.postMessage`, async (call, response) => {
    sent.push(call.body as Sent)
    await json({ ok: true, ts: String(nextTime++) })(call, response)
  })

  outside.on(`${api}/conversations.history`, (call, response) => {
    // A form body is no JSON, so the outside server has left it as text, such as
    // "channel=DU1&oldest=3.1".
    const { channel, oldest } = Object.fromEntries(new URLSearchParams(`${call.body}`))
    const written = missed.filter((message) => message.channel === channel)
    // Strictly later than `oldest`, newest first. Without `oldest` the comparison is with NaN, and
    // no message passes.
    const messages = written.filter(({ ts }) => Number(ts) > Number(oldest)).reverse()
    return json(written.length > 0 ? { ok: true, messages } : { ok: false, error: 'channel_not_found' })(call, response)
  })

  const tell = async (event: object) => {
    while (!socket) await wait(CHECK_MS)
    const envelope_id = `e${nextTime++}`
    socket.send(JSON.stringify({ envelope_id, type: 'events_api', payload: { team_id: 'T1', event } }))
    while (!confirmed.includes(envelope_id)) await wait(CHECK_MS)
  }
  return {
    sent,
    tell,
    /** Resolves when the app has confirmed it. */
    write: (user: string, text: string) =>
      tell({ type: 'message', channel: `D${user}`, channel_type: 'im', user, text, ts: `${nextTime++}.1` }),
    /** Slack has given up telling of it. */
    writeWhileAway(user: string, text: string) {
      missed.push({ channel: `D${user}`, ...{ type: 'message', user, text }, ts: `${nextTime++}.1` })
    },
    /** Slack tells of it twice. */
    async mention(user: string, text: string) {
      // Both events carry the same `ts` in different envelopes, so the app can tell by `ts` that
      // they are one message.
      const message = { channel: 'C1', user, text: `<@UBOT> ${text}`, ts: `${nextTime++}.1` }
      await tell({ type: 'app_mention', ...message })
      await tell({ type: 'message', channel_type: 'channel', ...message })
      return message.ts
    },
    async received(count: number): Promise<Sent[]> {
      while (sent.length < count) await wait(CHECK_MS)
      return sent
    },
  }
}
