/*
 * Runs the real server on a free port and asks it over HTTP for what it should serve and what it
 * should refuse.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { server } from './server.ts'

test('any page may ask whether the office is open, and only what belongs to it is served', async (t) => {
  // Port 0 lets the system pick a free one, so the test can run beside an open office.
  server.listen(0, '127.0.0.1')
  t.after(() => server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const ask = (path: string, method = 'GET') => fetch(`http://127.0.0.1:${port}${path}`, { method })
  const root = await ask('/?embed=true&world=ocean-lab')
  assert.deepEqual([root.status, root.headers.get('access-control-allow-origin')], [200, '*'])
  assert.doesNotMatch(await (await ask('/scene/camera.ts')).text(), /export type/)
  assert.equal((await ask('/assets/processed/nova_walk.png')).headers.get('content-type'), 'image/png')
  // The first two don't match the served pattern, as `%2f` isn't decoded. The third matches, but
  // there is no such file.
  for (const path of ['/package.json', '/scene/..%2fserver.ts', '/assets/processed/none_walk.png']) {
    assert.equal((await ask(path)).status, 404, path)
  }
  assert.equal((await ask('/api/generate', 'POST')).status, 501)
})
