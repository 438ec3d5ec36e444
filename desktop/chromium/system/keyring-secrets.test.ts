import assert from 'node:assert/strict'
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { KeyringSecrets } from './keyring-secrets.ts'

/** Keeps each secret in a file named after its attributes; a look-up takes the first whose name holds what is asked for. */
const SECRET_TOOL = `#!/bin/sh
cd "$(dirname "$0")" || exit 2
command=$1; shift
if [ "$command" = store ]; then shift; cat > "$(echo "$*" | tr ' ' _).secret"; exit; fi
for file in *"$(echo "$*" | tr ' ' _)"*.secret; do [ -f "$file" ] && exec cat "$file"; done
exit 1
`
const path = process.env.PATH
const keyring = mkdtempSync(join(tmpdir(), 'keyring-'))
const tool = join(keyring, 'secret-tool')

beforeEach(() => {
  process.env.PATH = `${keyring}:/usr/bin:/bin`
  writeFileSync(tool, SECRET_TOOL)
  chmodSync(tool, 0o755)
})
after(() => {
  process.env.PATH = path
  rmSync(keyring, { recursive: true })
})

test('what one process encrypts, another of the same user decrypts, whichever key it finds first', () => {
  const encrypted = new KeyringSecrets().encrypt('sk-geheim-ü')
  assert.ok(!encrypted.includes('geheim'))
  assert.equal(new KeyringSecrets().decrypt(encrypted), 'sk-geheim-ü')

  // Two processes that start at the same time on a new computer each store a key.
  writeFileSync(join(keyring, 'application_tarvio_key_0.secret'), 'ab'.repeat(32))
  assert.equal(new KeyringSecrets().decrypt(encrypted), 'sk-geheim-ü')
})

test('a changed secret is refused', () => {
  const secrets = new KeyringSecrets()
  const encrypted = secrets.encrypt('text')
  encrypted[encrypted.length - 1]! ^= 1
  assert.throws(() => secrets.decrypt(encrypted))
})

test('without a keyring nothing is encrypted', () => {
  writeFileSync(tool, '#!/bin/sh\nexit 1')
  const secrets = new KeyringSecrets()
  assert.equal(secrets.available(), false)
  assert.throws(() => secrets.encrypt('text'), /keyring is not available/)
})
