/*
 * Checks on real files that setJsonMember changes one nested member, keeps the text around it, and
 * refuses a file it cannot edit. Each test gets a fresh folder, so no settings.json carries over.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setJsonMember } from './set-json-member.ts'

let folder: string
let path: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-json-'))
  path = join(folder, 'settings.json')
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * The byte order mark of the Notepad case is gone afterwards, while comments and the trailing
 * comma stay. A null parent counts as absent and is replaced by an object.
 */
const edits = [
  { file: 'a blank file', before: ' ', after: '{\n  "a": {\n    "b": 1\n  }\n}' },
  {
    file: 'comments and neighbours',
    before: '{ // mine\n  "a": {"b": 2, "c": 3},\n}',
    after: '{ // mine\n  "a": {"b": 1, "c": 3},\n}',
  },
  { file: 'one that was saved with Notepad', before: '\ufeff{"a": {"b": 2}}', after: '{"a": {"b": 1}}' },
  { file: 'an empty place', before: '{"a": null}', after: '{"a": {\n    "b": 1\n  }}' },
]
for (const { file, before, after } of edits) {
  test(`one member is set in ${file}, and the rest stays`, () => {
    writeFileSync(path, before)
    setJsonMember(path, ['a', 'b'], 1)
    assert.equal(readFileSync(path, 'utf8').trim(), after)
  })
}

test('a damaged file is left alone and named', () => {
  // The first does not parse, the second has no object at the top, and in the third an array
  // stands where the parent of b belongs.
  for (const text of ['{"a": ', '[1]', '{"a": [2]}']) {
    writeFileSync(path, text)
    assert.throws(() => setJsonMember(path, ['a', 'b'], 1), /settings\.json is not/)
    assert.equal(readFileSync(path, 'utf8'), text)
  }
})
