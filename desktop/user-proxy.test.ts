import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import WebSocket from 'ws'
import { changeProxyTo, goThroughProxy, loginOfProxy, webSocketAgent } from './user-proxy.ts'

test('requests and web sockets go through the proxy of the user, those to this computer do not', async (t) => {
  const own = createServer((_request, response) => response.end('own'))
  const proxy = createServer().on('connect', (_request, socket) => {
    socket.write('HTTP/1.1 200 OK\r\n\r\n')
    socket.once('data', () => socket.end('HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nproxy'))
  })
  const [ownPort, proxyPort] = await Promise.all([own, proxy].map(listen))
  t.after(() => {
    goThroughProxy({})
    for (const server of [own, proxy]) server.close()
    own.closeAllConnections()
  })

  const proxyAddress = `http://127.0.0.1:${proxyPort}`
  goThroughProxy({ http_proxy: proxyAddress, https_proxy: proxyAddress })
  const read = async (address: string) => (await fetch(address)).text()
  assert.equal(await read('http://service.test/'), 'proxy')
  assert.equal(await read(`http://127.0.0.1:${ownPort}/`), 'own')
  assert.equal(await read(`http://localhost:${ownPort}/`), 'own')

  const tunnel = once(proxy, 'connect')
  const address = 'wss://service.test/'
  new WebSocket(address, { agent: webSocketAgent(address) }).on('error', () => {})
  assert.equal((await tunnel)[0].url, 'service.test:443')

  goThroughProxy({ http_proxy: proxyAddress, no_proxy: '*' })
  await assert.rejects(read('http://service.test/'), 'a proxy that is switched off stays so')

  const environment = {}
  assert.equal(changeProxyTo({ http_proxy: proxyAddress }, environment), true)
  assert.equal(changeProxyTo({ ...environment }, environment), false, 'the same again')
  assert.equal(await read('http://service.test/'), 'proxy')
  assert.equal(changeProxyTo({}, environment), true)
  await assert.rejects(read('http://service.test/'), 'a network that was left has no proxy')

  const otherKind = () => goThroughProxy({ http_proxy: 'socks5://127.0.0.1:1' })
  assert.doesNotThrow(otherKind, 'a proxy of another kind is no reason not to start')
})

test('the password for a proxy is for that one only', () => {
  const environment = { https_proxy: 'http://ada:p%40w%@proxy.test:3128' }
  assert.deepEqual(loginOfProxy('http://proxy.test:3128', environment), { username: 'ada', password: 'p@w%' })
  assert.equal(loginOfProxy('http://other.test:3128', environment), undefined)
})

async function listen(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}
