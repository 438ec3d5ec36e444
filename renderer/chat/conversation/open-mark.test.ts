import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withoutOpenMark } from './open-mark.ts'

test('a mark does not show while it is being written', () => {
  const marks = ['<', '</th', '< sugges', '[tarvio-att', '[tarvio-attach: "/tmp/a b.png" cap']
  for (const mark of marks) assert.equal(withoutOpenMark(`See: ${mark}`), 'See: ', mark)
  for (const text of ['1 < 2', '<b>', '[1]', '[the', '[tarvio-attach: /a.png]'])
    assert.equal(withoutOpenMark(text), text)
})
