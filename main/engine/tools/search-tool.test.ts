import assert from 'node:assert/strict'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createSearchTool } from './search-tool.ts'
import { createTestDevice } from './tools-fixture.ts'

test('files are found by a part of their name, the first twenty', async (t) => {
  const device = createTestDevice(t)
  const { search_files } = createSearchTool(device)
  for (const folder of ['a/b/c/d/e', '.hidden']) mkdirSync(join(device.homeFolder, folder), { recursive: true })
  for (const name of ['a/My Report.txt', '.hidden/report', 'a/b/c/d/e/report']) {
    writeFileSync(join(device.homeFolder, name), '')
  }
  const results = [join(device.homeFolder, 'a/My Report.txt')]
  assert.deepEqual(await search_files({ query: 'report' }), {
    query: 'report',
    directory: device.homeFolder,
    results,
    count: 1,
  })
  symlinkSync('a', join(device.homeFolder, 'link'))
  assert.partialDeepStrictEqual(await search_files({ query: 'my report', directory: '~/link' }), { count: 1 })
  for (let number = 0; number < 30; number++) writeFileSync(join(device.homeFolder, `many${number}`), '')
  assert.partialDeepStrictEqual(await search_files({ query: 'MANY', directory: '~' }), { count: 20 })
  assert.partialDeepStrictEqual(await search_files({ query: 'x', directory: '~/missing' }), { results: [], count: 0 })
})

test('a folder whose name looks like a condition of find is only searched', async (t) => {
  const device = createTestDevice(t)
  const find = device.programs.install('find', 'echo "$2"')
  const environment = { PATH: join(find, '..') }
  const { search_files } = createSearchTool({ ...device, environment })
  assert.partialDeepStrictEqual(await search_files({ query: 'x', directory: '-delete' }), { results: ['./-delete'] })
})
