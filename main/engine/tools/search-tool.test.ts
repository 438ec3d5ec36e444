/*
 * Runs the search on real files in a temporary home folder. The first test adds files step by
 * step, so its later counts rest on what earlier steps have written. The second covers a tab with
 * a project folder.
 */
import assert from 'node:assert/strict'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createSearchTool } from './search-tool.ts'
import { createTestDevice, turn } from './tools-fixture.ts'

test('files are found by a part of their name, the first twenty', async (t) => {
  const device = createTestDevice(t)
  const { search_files } = createSearchTool(device)
  // Just one of the three files below may be found: .hidden is left out, and the report under
  // a/b/c/d/e lies on the sixth level, one deeper than the search goes.
  for (const folder of ['a/b/c/d/e', '.hidden']) mkdirSync(join(device.homeFolder, folder), { recursive: true })
  for (const name of ['a/My Report.txt', '.hidden/report', 'a/b/c/d/e/report']) {
    writeFileSync(join(device.homeFolder, name), '')
  }
  const results = [join(device.homeFolder, 'a/My Report.txt')]
  assert.deepEqual(await search_files({ query: 'report' }, turn), {
    query: 'report',
    directory: device.homeFolder,
    results,
    count: 1,
  })
  // The search starts at a link here, which find would not follow without -H.
  symlinkSync('a', join(device.homeFolder, 'link'))
  assert.partialDeepStrictEqual(await search_files({ query: 'my report', directory: '~/link' }, turn), { count: 1 })
  writeFileSync(join(device.homeFolder, 'Bill [2024].pdf'), '')
  // The name holds a U and a combining mark, two characters, so the query finds it only through
  // the decomposed pattern and without regard to case.
  writeFileSync(join(device.homeFolder, 'U\u0308bersicht'), '')
  for (const query of ['[2024]', 'bill*.pdf', 'übersicht']) {
    assert.partialDeepStrictEqual(await search_files({ query }, turn), { count: 1 })
  }
  // Thirty matches are more than the limit of twenty, which must bring the note.
  for (let number = 0; number < 30; number++) writeFileSync(join(device.homeFolder, `many${number}`), '')
  assert.partialDeepStrictEqual(await search_files({ query: 'MANY', directory: '~' }, turn), {
    count: 20,
    note: 'There may be more than these 20.',
  })
  const missing = await search_files({ query: 'x', directory: '~/missing' }, turn)
  assert.partialDeepStrictEqual(missing, { results: [], count: 0 })
  assert.match(String(missing.note), /^There is no folder/)
  // A signal that is aborted from the start stops the search as a timeout would, and the note must
  // then admit the gap.
  const stopped = { ...turn, signal: AbortSignal.abort() }
  assert.match(String((await search_files({ query: 'report' }, stopped)).note), /there may be more/)
})

test("a relative folder is one of the tab's, whatever it is called", async (t) => {
  const device = createTestDevice(t)
  const { search_files } = createSearchTool(device)
  const projectPath = join(device.homeFolder, 'project')
  // find has an action of the same name, so the folder must reach it as a full path and not as a
  // bare word.
  mkdirSync(join(projectPath, '-delete'), { recursive: true })
  writeFileSync(join(projectPath, '-delete', 'report'), '')
  const tab = { ...turn, session: { ...turn.session, projectPath } }
  assert.partialDeepStrictEqual(await search_files({ query: 'report', directory: '-delete' }, tab), {
    directory: join(projectPath, '-delete'),
    results: [join(projectPath, '-delete', 'report')],
  })
  // Without a directory the search starts in the home folder, not in the project; the report is
  // still within reach, on the third level.
  assert.partialDeepStrictEqual(await search_files({ query: 'report' }, tab), {
    directory: device.homeFolder,
    count: 1,
  })
})
