/*
 * Moves the process through three time zones on a mocked timer and records what each check sends
 * to a single fake page.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppPage } from './app-pages.ts'
import { keepTimeZoneOfPages } from './page-time-zone.ts'

test('pages learn of a new time zone, and of the old one after the way back', (t) => {
  const timeZone = process.env.TZ
  t.after(() => (timeZone === undefined ? delete process.env.TZ : Object.assign(process.env, { TZ: timeZone })))
  t.mock.timers.enable({ apis: ['setInterval'] })
  const told: unknown[] = []
  const devtools = { send: async (_method: string, { timezoneId }: { timezoneId: string }) => told.push(timezoneId) }
  // Set before the call below, which takes the zone of that moment as its starting point.
  process.env.TZ = 'Europe/Berlin'
  t.after(keepTimeZoneOfPages(() => [{ devtools } as unknown as AppPage]))
  // Berlin again sends nothing; Tokyo is sent, and from then on each check sends, so the way back
  // arrives too.
  for (const place of ['Europe/Berlin', 'Asia/Tokyo', 'Europe/Berlin']) {
    process.env.TZ = place
    t.mock.timers.tick(60_000)
  }
  assert.deepEqual(told, ['Asia/Tokyo', 'Europe/Berlin'])
})
