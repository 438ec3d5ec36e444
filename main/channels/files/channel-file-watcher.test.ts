/*
 * Runs the watcher with its real thread on a temporary folder that two listeners subscribe to
 * under one file id. Once the watch is ready the first listener leaves, and files are written that
 * should be passed over, followed by one that should be reported. The second listener's first
 * change ends the wait, and then both records are compared.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { ChannelFileChange } from '../../../window-bridge/channel-files.ts'
import { ChannelFileWatcher } from './channel-file-watcher.ts'

test('a linked folder is watched for all who subscribe, but for packages in it and what the app writes itself', async (t) => {
  const parent = mkdtempSync(join(tmpdir(), 'tarvio-watched-'))
  const linkPath = join(parent, 'node_modules/linked') // in a folder that is skipped where it lies in a linked one
  mkdirSync(join(linkPath, 'node_modules'), { recursive: true })
  const watcher = new ChannelFileWatcher({ now: Date.now, log: (line) => assert.fail(line) })
  t.after(() => {
    watcher.closeAll()
    rmSync(parent, { recursive: true })
  })
  const facts = { channelId: 'garden', parentFileId: null, name: 'linked', ext: null, size: 0, modifiedAt: 1 }
  const folder = { ...facts, id: '1', blobPath: null, linkPath, createdAt: 1, createdBy: 'user' }
  const heard = { first: [] as ChannelFileChange[], second: [] as ChannelFileChange[] }
  const isHeard = Promise.withResolvers<void>()
  const end = watcher.subscribe({ ...folder, mode: 'linked-folder' }, (change) => heard.first.push(change))
  watcher.subscribe({ ...folder, mode: 'linked-folder' }, (change) => {
    heard.second.push(change)
    isHeard.resolve()
  })
  await watcher.whenReady('1')
  end()
  // Ending twice must be harmless: the listener is already gone, so the second call can't stop the
  // watch that the other one still uses.
  end()
  writeFileSync(join(linkPath, 'node_modules/index.js'), 'Tulips')
  writeFileSync(join(linkPath, 'own.txt'), 'Tulips')
  // Recorded under the same path that the watcher will report, since path and channel together
  // form the key.
  watcher.recordSelfWrite(join(linkPath, 'own.txt'), 'garden')
  mkdirSync(join(linkPath, 'new'))
  writeFileSync(join(linkPath, 'new/plan.txt'), 'Tulips')
  await isHeard.promise
  assert.deepEqual(heard.first, [])
  // `modifiedAt` varies from run to run, so it is taken out and only checked for being set. Any
  // further change would land in `others` and fail the comparison.
  const [{ modifiedAt, ...change }, ...others] = heard.second as [ChannelFileChange]
  const place = { channelId: 'garden', fileId: '1', changedRealPath: join(linkPath, 'new/plan.txt') }
  assert.deepEqual([change, ...others], [{ ...place, changedSubPath: 'new/plan.txt', kind: 'add', size: 6 }])
  assert.ok(modifiedAt)
})
