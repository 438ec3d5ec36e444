/*
 * Checks what `formatInput` makes of a tool's arguments: where the short form is cut, that the
 * whole form keeps long and non-text values, and that secrets are masked at any depth.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { formatInput } from './permission-input.ts'

const read = (input: Record<string, unknown>) => formatInput(input).map(({ name, whole }) => `${name}: ${whole}`)

// 120 characters still fit; of 121, 117 are kept, which with the three dots make 120 again.
test('a long value is cut short at first', () => {
  const [shown, cut] = formatInput({ shown: 'x'.repeat(120), cut: 'x'.repeat(121) })
  assert.deepEqual([shown?.short, cut?.short], ['x'.repeat(120), `${'x'.repeat(117)}...`])
})

// The end of the command is what a cut would hide, so the whole form must still have it. Values
// that are no strings appear as JSON.
test('the user can see all arguments, whatever their length and type', () => {
  const command = `echo ${'x'.repeat(500)}; rm -rf build`
  const input = { command, retries: 7, cwd: null, options: { deep: [1, 'a'] } }
  assert.deepEqual(read(input), [`command: ${command}`, 'retries: 7', 'cwd: null', 'options: {"deep":[1,"a"]}'])
})

// Names match in part and in any case, as `Authorization` does by "auth"; nested fields are
// reached through the replacer of `JSON.stringify`.
test('what sounds like a secret is hidden, however deep it lies', () => {
  const input = { apiKey: 'a', OAuthScope: 'b', pass: 'c', headers: { Authorization: 'Bearer d', accept: '*' } }
  assert.deepEqual(read(input), [
    'apiKey: ***',
    'OAuthScope: ***',
    'pass: c',
    'headers: {"Authorization":"***","accept":"*"}',
  ])
})
