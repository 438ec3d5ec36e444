/*
 * Takes one store through three accounts, each with its own file in a temporary folder: one partly
 * usable, one damaged, one with times that lie ahead. The clock stands at 10 and the timers are
 * mocked, so the delayed write happens only when the test ticks. Switching account means changing
 * `account` first and then calling `reset`, since the store locates its file anew at the next
 * access.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { ChatReadStateStore } from './chat-read-state-store.ts'

test('reading times only move forward, are written a moment later, and never reach the next account', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-read-'))
  t.after(() => rmSync(folder, { recursive: true }))
  let account = 'ada'
  const fileOf = (name: string) => join(folder, `${name}.json`)
  writeFileSync(fileOf('ada'), '{"channels":5,"dms":{"carla":7,"dora":"late"}}')
  writeFileSync(fileOf('bruno'), 'damaged')
  writeFileSync(fileOf('eva'), '{"channels":{"garden":99,"yard":99},"dms":{"carla":99}}') // by a clock that was ahead
  const told: unknown[] = []
  const store = new ChatReadStateStore({
    locateFile: () => fileOf(account),
    findLastMessageTime: (channelId) => (channelId === 'garden' ? 50 : undefined),
    onChange: (state) => told.push(state),
    now: () => 10,
    log: () => {},
  })
  // The file already says 7 for carla, so 6 changes nothing and nobody is told.
  store.markDmRead('carla', 6)
  assert.deepEqual(told, [])
  store.markDmRead('carla')
  store.markChannelRead('garden', 3)
  const read = { channels: { garden: 3 }, dms: { carla: 10 } }
  assert.deepEqual([store.get(), told.length], [read, 2])
  t.mock.timers.tick(200)
  assert.deepEqual(JSON.parse(readFileSync(fileOf('ada'), 'utf8')), read)

  // Leaves a write pending that `reset` has to cancel; otherwise the tick would write over bruno's
  // file.
  store.markChannelRead('garden', 4)
  account = 'bruno'
  store.reset()
  t.mock.timers.tick(200)
  assert.deepEqual(store.get(), { channels: {}, dms: {} })
  assert.equal(readFileSync(fileOf('bruno'), 'utf8'), 'damaged')

  account = 'eva'
  store.reset()
  // With the clock at 10, garden's 99 falls back to its last message at 50, while yard, without a
  // message, and carla fall back to 10.
  assert.deepEqual(store.get(), { channels: { garden: 50, yard: 10 }, dms: { carla: 10 } })
})
