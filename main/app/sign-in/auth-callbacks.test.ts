/*
 * Follows sign-in callbacks from their arrival to the page, with a fake desktop shell in place of
 * the system. The first test brings them by command line, opened address and second instance, and
 * holds the window's loading back to see that they wait for it. The second sends real HTTP
 * requests to the loopback listener on a free port and collects what it forwards.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { FakeDesktopShell } from '../../../test/fakes/desktop-shell.ts'
import type { AuthCallbackPayload } from '../../../window-bridge/sign-in.ts'
import { answerLoopbackRequests, receiveAuthCallbacks } from './auth-callbacks.ts'

test('a callback reaches the page that signs in, however the system hands it over, once it has loaded', async (t) => {
  const { app, windows } = new FakeDesktopShell()
  t.after(() => app.quit())
  const place = () => ({ x: 0, y: 0, width: 1, height: 1 })
  const options = { kind: 'framed', title: '', icon: '', background: '', place } as const
  const window = windows.open({ ...options, popup: () => null, mayNavigate: () => true })
  // Claiming the scheme fails here, and the callbacks below must arrive all the same.
  app.claimScheme = () => {
    throw new Error('the folder is read-only')
  }
  // Of several callbacks in one command line the last counts, so `first` never shows up among the
  // codes.
  const argv = ['tarvio', 'tarvio://auth-callback?code=first', 'tarvio://auth-callback?code=started']
  receiveAuthCallbacks({ app, getWindow: () => window, argv, started: Promise.resolve(), logMain() {} })

  assert.deepEqual(app.urlOpened.emit('tarvio://auth-callback?code=opened'), [true])
  assert.deepEqual(app.urlOpened.emit('tarvio://other'), [false])
  app.secondInstance.emit(['tarvio', 'tarvio://auth-callback?code=second', '--flag'])
  // Forwarding first awaits `started`, so it needs a turn of the event loop. After that only the
  // unloaded window holds the callbacks back.
  await turn()
  assert.deepEqual(window.pushed, [])
  window.load()
  const codes = window.pushed.map(({ args }) => (args[0] as AuthCallbackPayload).params.code)
  // `started` leads because the app's own command line is searched during registration, before the
  // other two are emitted.
  assert.deepEqual(codes, ['started', 'opened', 'second'])
  assert.ok(window.focused)
})

test('the loopback listener passes a callback on and leads the user back, but hears no other web site', async (t) => {
  const received: AuthCallbackPayload[] = []
  const server = createServer(answerLoopbackRequests((callback) => received.push(callback))).listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => server.close())
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const page = await fetch(`${address}/auth-callback`)
  assert.match(await page.text(), /<title>Returning to Tarvio<\/title>/)
  const other = await fetch(address)
  assert.deepEqual([other.status, await other.text()], [404, 'Not found'])
  // One request names a foreign host, the other asks for the page as a picture. Each is refused
  // before `forward` runs, so `code=x` is missing from `received`.
  for (const headers of [{ host: 'evil.example' }, { 'sec-fetch-dest': 'image' }]) {
    const [response] = await once(get(`${address}/auth-callback?code=x`, { headers }), 'response')
    assert.equal(response.resume().statusCode, 404)
  }
  assert.deepEqual(received, [{ url: 'tarvio://auth-callback', params: {} }])
})
