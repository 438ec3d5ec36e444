/*
 * Runs `KeyringSecrets` against a shell script that stands in for `secret-tool` and is found first
 * in PATH. Each new instance plays another process, since instances share only the script's
 * `secrets` file and the file for new keys. A file named `locked` closes the keyring, and removing
 * it lets waiting calls go on. Keys move to the keyring in the background, so tests wait with
 * `until` for the key file to vanish.
 */
import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { KeyringSecrets } from './keyring-secrets.ts'

/** Keeps the secrets in one file. While there is a file "locked", it waits for its end, as for a password. */
const SECRET_TOOL = `#!/bin/sh
cd "$(dirname "$0")" || exit 2
unlock() { while [ -f locked ]; do sleep 0.02; done; }
case "$*" in
  store*) unlock; echo "secret = $(cat)" >> secrets ;;
  *--unlock*) unlock; cat secrets ;;
  *) echo search >> searches; [ -f locked ] || cat secrets ;;
esac
exit 0
`
const path = process.env.PATH
let folder: string
let newKeys: string
let locked: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'keyring-'))
  // The folder `user` does not exist yet, so creating a key has to make it.
  newKeys = join(folder, 'user', 'new-keys')
  locked = join(folder, 'locked')
  // The system folders stay, because the script needs `cat`, `dirname` and `sleep`.
  process.env.PATH = `${folder}:/usr/bin:/bin`
  writeFileSync(join(folder, 'secret-tool'), SECRET_TOOL)
  chmodSync(join(folder, 'secret-tool'), 0o755)
})
afterEach(() => {
  process.env.PATH = path
  rmSync(folder, { recursive: true, maxRetries: 5 }) // a key may still be on its way
})

test('what one process encrypts, another of the same user decrypts, whichever key it finds first', async () => {
  const encrypted = new KeyringSecrets(newKeys).encrypt('sk-geheim-ü')
  assert.ok(!encrypted.includes('geheim'))
  // The file goes only after the key was stored, so from here on the key can come from the keyring
  // alone.
  await until(() => !existsSync(newKeys))
  assert.equal(new KeyringSecrets(newKeys).decrypt(encrypted), 'sk-geheim-ü')

  const secrets = readFileSync(join(folder, 'secrets'), 'utf8')
  // 32 times `ab` makes 64 hex digits, a valid key that now comes first. Decrypting must choose by
  // id, not by order.
  writeFileSync(join(folder, 'secrets'), `secret = ${'ab'.repeat(32)}\n${secrets}`)
  assert.equal(new KeyringSecrets(newKeys).decrypt(encrypted), 'sk-geheim-ü')
})

test('nobody waits while the keyring asks for a password; the new key goes there once it is typed', async () => {
  writeFileSync(locked, '')
  const encrypted = new KeyringSecrets(newKeys).encrypt('text')
  // The mask removes the file type and leaves the permissions.
  assert.equal(statSync(newKeys).mode & 0o777, 0o600)
  assert.equal(new KeyringSecrets(newKeys).decrypt(encrypted), 'text')
  rmSync(locked)
  await until(() => !existsSync(newKeys))
  assert.equal(new KeyringSecrets(newKeys).decrypt(encrypted), 'text')
})

test('a secret whose key is locked can be read after the keyring was unlocked', async () => {
  const encrypted = new KeyringSecrets(newKeys).encrypt('text')
  await until(() => !existsSync(newKeys))
  writeFileSync(locked, '')
  const secrets = new KeyringSecrets(newKeys)
  // This failure is also what lets `unlock` answer true below; without it, learning a key would
  // not count.
  assert.throws(() => secrets.decrypt(encrypted), /is locked/)
  // Started while still locked, so it has to wait for the removal on the next line.
  const unlocked = secrets.unlock()
  rmSync(locked)
  assert.equal(await unlocked, true)
  assert.equal(secrets.decrypt(encrypted), 'text')
  assert.equal(await secrets.unlock(), false, 'nothing more to read')
})

test('a locked keyring is searched once for hundreds of secrets', () => {
  const encrypted = new KeyringSecrets(newKeys).encrypt('text')
  rmSync(newKeys)
  writeFileSync(locked, '')
  // Starts the record afresh, since `encrypt` above has searched too.
  writeFileSync(join(folder, 'searches'), '')
  const secrets = new KeyringSecrets(newKeys)
  // The loop never yields and must end within the second for which one search counts.
  for (let count = 0; count < 300; count++) assert.throws(() => secrets.decrypt(encrypted), /is locked/)
  assert.equal(readFileSync(join(folder, 'searches'), 'utf8'), 'search\n')
})

test('a changed secret is refused', () => {
  const secrets = new KeyringSecrets(newKeys)
  const encrypted = secrets.encrypt('text')
  // Flips one bit of the text, so the tag no longer fits and decrypting throws instead of giving
  // altered text.
  encrypted[encrypted.length - 1]! ^= 1
  assert.throws(() => secrets.decrypt(encrypted))
})

test('without a keyring nothing is encrypted', async () => {
  // Overwriting keeps the file executable; the exit code 1 is what marks the keyring as absent.
  writeFileSync(join(folder, 'secret-tool'), '#!/bin/sh\nexit 1')
  const secrets = new KeyringSecrets(newKeys)
  assert.equal(secrets.available(), false)
  assert.throws(() => secrets.encrypt('text'), /keyring is not available/)
  assert.equal(await secrets.unlock(), false)
})

async function until(holds: () => boolean) {
  // Has no time limit of its own: a condition that never holds keeps the test waiting.
  while (!holds()) await wait(10)
}
