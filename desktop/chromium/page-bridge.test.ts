/*
 * Plays the browser to a `PageBridge`: a fake `DevTools` keeps the handlers that `install`
 * registers, and the test calls them to announce a host world and to send calls from it. Of three
 * calls, only the one numbered 1 may reach `request`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DevTools } from '../desktop-shell.ts'
import { PageBridge } from './page-bridge.ts'
import { cutIntoPieces } from './text-pieces.ts'

test('a call with a number that is none is refused, whatever it is', async () => {
  const listeners = new Map<string, (event: unknown) => void>()
  const on: DevTools['on'] = (name, listen) => {
    listeners.set(name, listen)
    return () => {}
  }
  const page = { on, send: async () => ({}) } as Partial<DevTools> as DevTools
  const asked: string[] = []
  const calls = { request: (channel: string) => asked.push(channel), message() {}, told() {} }
  await new PageBridge({ page, frameId: '1', script: '', origin: 'app', role: 'app', calls }).install()
  // Name, origin and frame must all match, or the bridge enters no world and ignores every call.
  const context = { id: 1, name: 'tarvio-host', origin: 'app', auxData: { frameId: '1' } }
  listeners.get('Runtime.executionContextCreated')!({ context })

  // Well-formed JSON, but 100,000 arrays deep: whether reading it fails or yields an array, it is
  // no number.
  const tooDeep = `${'['.repeat(100_000)}${']'.repeat(100_000)}`
  for (const request of ['1', tooDeep, '"1"']) {
    for (const payload of cutIntoPieces(`{"request":${request},"channel":"ask","args":[]}`)) {
      listeners.get('Runtime.bindingCalled')!({ name: 'callApp', payload, executionContextId: 1 })
    }
  }
  await new Promise(setImmediate) // an answer that cannot be written would fail the test here
  assert.deepEqual(asked, ['ask'])
})
