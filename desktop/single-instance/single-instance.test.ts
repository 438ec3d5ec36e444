import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { SingleInstance } from './single-instance.ts'

const HOLDING = `
  import { SingleInstance } from ${JSON.stringify(import.meta.resolve('./single-instance.ts'))}
  const instance = new SingleInstance({ locateFolder: () => process.argv[1], argv: [] })
  console.log(instance.hold())
  process.on('SIGTERM', () => {
    instance.close()
    console.log('quitting')
    setTimeout(process.exit, 300)
  })
  setInterval(() => {}, 1000)`

for (const { where, below } of [
  { where: 'in a folder', below: '' },
  { where: 'in a folder too deep for the path of a socket', below: 'deep/'.repeat(30) },
]) {
  test(`a second start ${where} hands its arguments to the first`, async (t) => {
    const folder = await mkdtemp(join(tmpdir(), 'instance-'))
    const first = new SingleInstance({ locateFolder: () => join(folder, below), argv: [] })
    const argv = ['node', 'main.ts', 'tarvio://auth-callback?code=ü']
    const second = new SingleInstance({ locateFolder: () => join(folder, below), argv })
    t.after(() => rm(folder, { recursive: true }))
    const received = new Promise((resolve) => first.onSecondInstance(resolve))
    assert.ok(first.hold())
    assert.ok(first.hold(), 'it already has the lock')
    assert.equal(second.hold(), false)
    assert.deepEqual(await received, argv)
    first.close()
  })
}

for (const { ending, signal } of [
  { ending: 'was killed', signal: 'SIGKILL' },
  { ending: 'is just quitting', signal: 'SIGTERM' },
] as const) {
  test(`a start takes over from an app that ${ending}`, async (t) => {
    const folder = await mkdtemp(join(tmpdir(), 'instance-'))
    const earlier = spawn(process.execPath, ['--input-type=module', '--eval', HOLDING, folder])
    const instance = new SingleInstance({ locateFolder: () => folder, argv: [] })
    t.after(async () => {
      earlier.kill('SIGKILL')
      instance.close()
      await rm(folder, { recursive: true })
    })
    assert.equal(String((await once(earlier.stdout, 'data'))[0]).trim(), 'true')
    assert.equal(instance.hold(), false)
    earlier.kill(signal)
    await Promise.race([once(earlier.stdout, 'data'), once(earlier, 'exit')])
    assert.ok(instance.hold())
  })
}

test('a damaged lock file keeps nobody out', async (t) => {
  const folder = await mkdtemp(join(tmpdir(), 'instance-'))
  t.after(() => rm(folder, { recursive: true }))
  await writeFile(join(folder, 'instance.lock'), 'damaged'.repeat(1000))
  const instance = new SingleInstance({ locateFolder: () => folder, argv: [] })
  assert.ok(instance.hold())
  instance.close()
})

test('a data folder that cannot be written is named', () => {
  const instance = new SingleInstance({ locateFolder: () => '/dev/null/tarvio', argv: [] })
  assert.throws(() => instance.hold(), /cannot write to its data folder \/dev\/null\/tarvio/)
})
