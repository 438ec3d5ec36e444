/*
 * Runs AppPatternMemory on real files in a temporary folder, with a folder for each account inside
 * it. The tests save and list observations through the class and then read the folder directly, to
 * check the names and the text of the notes. They also switch accounts in the middle of a test,
 * which has to lead to other notes, and put an older memory.json in place before an account's
 * first use, because that is when it is taken over.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { MemorySync } from '../../memory/index.ts'
import { AppPatternMemory } from './app-pattern-memory.ts'

function openMemory(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-patterns-'))
  t.after(() => rmSync(folder, { recursive: true }))
  let account = 'ada'
  // Reads the account at each call, so mount() takes effect at the next use without a new
  // AppPatternMemory.
  const getAccountTarvioPath = (...path: string[]) => join(folder, account, ...path)
  const logged: string[] = []
  // Anything that MemorySync logs fails the test; what the patterns log is collected instead.
  const memorySync = new MemorySync({ now: Date.now, log: assert.fail })
  const log = (line: string) => logged.push(line)
  const patterns = new AppPatternMemory({ accounts: { getAccountTarvioPath }, memorySync, now: Date.now, log })
  const mount = (name: string) => {
    account = name
  }
  return { patterns, pathTo: getAccountTarvioPath, mount, logged }
}

test('each program has a note of the last twenty things learnt of it', (t) => {
  const { patterns, pathTo, mount } = openMemory(t)
  assert.equal(patterns.buildMemoryBlock(), '')
  // This saves 21 facts, 0 to 20, so fact 0 drops out. The save after it changes nothing: "google
  // chrome!" leads to the same file, and the trimmed text is already known.
  for (let at = 0; at < 21; at++) patterns.saveObservation('Google Chrome', `fact ${at}`)
  patterns.saveObservation('google chrome!', ' fact 20 ')
  const file = pathTo('computer-use', 'memory', 'google-chrome-patterns.md')
  // The gaps skip the first and the fifth line. The oldest fact comes first in the file and last
  // in the list.
  const [, name, description, type, , empty, oldest] = readFileSync(file, 'utf8').split('\n')
  assert.deepEqual(
    [name, description, type, empty, oldest],
    [
      'name: Google Chrome patterns',
      'description: Known computer-use patterns for Google Chrome',
      'type: reference',
      '',
      '- fact 1',
    ],
  )
  const lines = patterns.listPatternLines()
  assert.deepEqual([lines.length, lines[0]], [20, '- Google Chrome: fact 20'])

  mount('grace')
  assert.deepEqual(patterns.listPatternLines(), [])
})

test('names without Latin letters have notes of their own', (t) => {
  const { patterns, pathTo } = openMemory(t)
  for (const app of ['微信', '备忘录', '***', '']) patterns.saveObservation(app, 'fact')
  const files = readdirSync(pathTo('computer-use', 'memory')).filter((name) => name.endsWith('-patterns.md'))
  // Four names give three files: the two Chinese names have one each, while "***" and the empty
  // name share the one for unknown apps.
  assert.equal(files.length, 3)
  assert.ok(files.includes('unknown-app-patterns.md'))
})

test('the file of an earlier version is taken over once, and what is no such file stays', (t) => {
  const { patterns, pathTo, mount, logged } = openMemory(t)
  const write = (text: string) => {
    mkdirSync(pathTo(), { recursive: true })
    writeFileSync(pathTo('memory.json'), text)
  }
  const seen = (observation: string) => ({ app: 'Finder', observation })
  write(JSON.stringify({ patterns: [seen('old'), seen('new'), seen('old'), { app: 'Mail' }, 7] }))
  // The second "old" is a duplicate, and the entries without an observation or without a record
  // are skipped. That leaves old, new, which is listed with the latest first.
  assert.deepEqual(patterns.listPatternLines(), ['- Finder: new', '- Finder: old'])
  assert.equal(existsSync(pathTo('memory.json')), false)

  mount('grace')
  write('[{"id":"1"}]')
  patterns.saveObservation('Finder', 'newer')
  assert.deepEqual(patterns.listPatternLines(), ['- Finder: newer'])
  assert.equal(existsSync(pathTo('memory.json')), true)
  // Saving and listing use the same opened notes, so the failed takeover is tried and logged once.
  assert.equal(logged.length, 1)
})
