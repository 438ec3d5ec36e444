/*
 * Records one action in a temporary folder through a session whose picture comes back as null,
 * then reads the runs back from disk. With no picture saved, nothing but the recording itself can
 * have created the folder for its index.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { BrowserRecordings } from './browser-recordings.ts'
import type { EmbeddedBrowserSession } from './embedded-browser-session.ts'

test('an action is kept also when the browser was closed before its picture was taken', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-recordings-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const recordings = new BrowserRecordings({
    locateAgentDir: (agentId) => join(folder, agentId),
    broadcastToWindows() {},
    now: () => 1,
    log() {},
  })
  // Has only the two members that the recording reads.
  const session = { agentId: 'ada', captureSince: async () => null } as unknown as EmbeddedBrowserSession
  const result = { success: true as const, pageTitle: 'Garden' }
  await recordings.appendRecordingEntry({ session, action: 'open', params: {}, result, target: null })
  assert.partialDeepStrictEqual(await recordings.listRuns('ada'), [{ actionCount: 1 }])
})
