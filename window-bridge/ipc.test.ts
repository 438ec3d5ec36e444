import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import test from 'node:test'
import { IPC } from './ipc.ts'

test('the channel table is the one that pages and main process have agreed on', () => {
  const lines = Object.entries(IPC).map(([constant, channel]) => `${constant}=${channel}`)
  const digest = createHash('sha256').update(lines.sort().join('\n')).digest('hex')
  assert.equal(digest, '7feba50dd526d472eb0ca7b72d2d295e6473a2c39c2d6ab8344e2d64c99a10c6')
})
