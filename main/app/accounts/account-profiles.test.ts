/*
 * Runs AccountProfiles against a temporary home and device folder and checks that folders,
 * environment and saved record agree on who is signed in. Most cases sign in with one instance,
 * then build another over the same disk and environment to play a restart. Others put obstacles in
 * the way of a write, to see what stays mounted. The tables at the end check how user ids become
 * folder names and where the device's data folder lies on each platform.
 */
import assert from 'node:assert/strict'
import {
  existsSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { sanitizeProfileId } from './account-profile.ts'
import { AccountProfiles } from './account-profiles.ts'
import { resolveUserDataPath } from './user-data-path.ts'

let folder: string
let device: string
let environment: NodeJS.ProcessEnv
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-accounts-'))
  device = join(folder, 'device')
  environment = {}
})
afterEach(() => rmSync(folder, { recursive: true }))

/**
 * Only the disk and the shared environment object pass from one instance to the next. The
 * variables are read at the call, so a test can change them beforehand.
 */
const startApp = () =>
  new AccountProfiles({ shellUserDataFolder: () => device, homeFolder: folder, environment, log: () => {} })

test('the folders, the environment of child processes and the next start follow who is signed in', () => {
  const accounts = startApp()
  accounts.activateProfile('user_A')
  // The id is trimmed before it is compared with its readable form, so the spaces cause no hash
  // suffix.
  accounts.activateProfile(' user_B ')
  assert.equal(accounts.getAccountUserDataPath('a', 'b.db'), join(device, 'profiles', 'user_B', 'a', 'b.db'))
  assert.equal(accounts.getAccountTarvioPath('agents'), join(folder, '.tarvio', 'users', 'user_B', 'agents'))
  assert.deepEqual(environment, {
    TARVIO_USER_DATA_PATH: accounts.getAccountUserDataRoot(),
    TARVIO_TARVIO_ROOT: accounts.getAccountTarvioRoot(),
    TARVIO_CLERK_USER_ID: 'user_B',
  })
  for (const root of [accounts.getAccountUserDataRoot(), accounts.getAccountTarvioRoot()]) {
    // The mask 0o077 keeps the bits of group and others; createFolders asks for 0o700, which
    // leaves 0.
    assert.equal(statSync(root).mode & 0o077, 0, 'other users of the computer can look into it')
  }

  const restarted = startApp()
  restarted.restoreActiveProfileAtBoot('boot')
  assert.deepEqual(restarted.getActiveProfile(), accounts.getActiveProfile())

  restarted.deactivateProfile()
  // The user id is absent here, not empty: applyProfileEnv deletes it and sets it again only for a
  // signed-in profile.
  const signedOut = {
    TARVIO_USER_DATA_PATH: join(device, 'profiles', '__signed_out__'),
    TARVIO_TARVIO_ROOT: join(folder, '.tarvio', 'users', '__signed_out__'),
  }
  assert.deepEqual(environment, signedOut)
  startApp().restoreActiveProfileAtBoot('boot')
  assert.deepEqual(environment, signedOut)
})

test('a device folder that the user chose through the environment is not taken for an account', () => {
  environment.TARVIO_USER_DATA_PATH = device
  const accounts = startApp()
  // Without this call the chosen folder would pass for a mounted profile with the id "device", its
  // last path segment.
  accounts.restoreActiveProfileAtBoot('boot')
  assert.equal(accounts.getAccountUserDataRoot(), join(device, 'profiles', '__signed_out__'))
})

test('a profile that cannot be written is not mounted, now or at the next start', () => {
  const accounts = startApp()
  const mounted = accounts.activateProfile('user_A')
  // A plain file where the folder belongs makes mkdirSync throw, before the record or the
  // environment is touched.
  writeFileSync(join(device, 'profiles', 'user_B'), 'in the way')
  assert.throws(() => accounts.activateProfile('user_B'))
  assert.deepEqual(accounts.getActiveProfile(), mounted)
  assert.equal(environment.TARVIO_CLERK_USER_ID, 'user_A')
  assert.match(readFileSync(join(device, 'active-profile-v1.json'), 'utf8'), /"user_A"/)
})

test('a start notes anew who is signed in, and signs nobody out when it cannot', () => {
  startApp().activateProfile('user_A')
  const record = join(device, 'active-profile-v1.json')
  // An atomic write puts a new file in place of the old one, so a changed inode shows that the
  // record was written again.
  const written = statSync(record).ino
  startApp().restoreActiveProfileAtBoot('boot')
  assert.notEqual(statSync(record).ino, written)

  const unwritable = join(device, 'a'.repeat(250)) // no name of a new file beside it would be short enough
  renameSync(record, unwritable)
  // Reading follows the link and still finds user_A. Only the renewal fails, and that is logged
  // after the profile has been mounted.
  symlinkSync(unwritable, record)
  const accounts = startApp()
  accounts.restoreActiveProfileAtBoot('boot')
  assert.equal(accounts.getCurrentAccountId(), 'user_A')
})

test('a damaged record of the last account starts the app signed out', () => {
  startApp().activateProfile('user_A')
  writeFileSync(join(device, 'active-profile-v1.json'), '{"version": 1, "cler')
  const accounts = startApp()
  accounts.restoreActiveProfileAtBoot('boot')
  assert.equal(accounts.getActiveProfile(), null)
  assert.ok(existsSync(join(device, 'profiles', 'user_A')))
})

test('a child process works on the account of the process that started it', () => {
  environment = { TARVIO_USER_DATA_PATH: '/x/profiles/u1' }
  const accounts = new AccountProfiles({ homeFolder: '/home/u', environment, log: () => {} })
  assert.equal(accounts.getAccountUserDataPath('preferences.json'), '/x/profiles/u1/preferences.json')
  assert.equal(accounts.getAccountTarvioRoot(), '/home/u/.tarvio/users/u1')
  // The folder name u1 serves as profile id, but without TARVIO_CLERK_USER_ID the account id falls
  // back to the placeholder.
  assert.equal(accounts.getCurrentAccountId(), '__signed_out__')
})

/**
 * An expected name that ends in "-" is only the part before the 12 hex digits of the hash. In
 * '../../etc' each slash becomes "_", and since the result differs from the input a hash follows.
 * '__signed_out__' loses its outer underscores, so no user id can lead to the folder of the
 * signed-out profile.
 */
const profileIds = [
  ['user_2abcXYZ', 'user_2abcXYZ'],
  ['a b', 'a_b-c8687a08aa5d'],
  ['a'.repeat(100), `${'a'.repeat(96)}-2816597888e4`],
  ['..', '..-5ec1f7e700f3'],
  ['../../etc', '.._.._etc-'],
  ['__signed_out__', 'signed_out-'],
  ['日本', 'user-'],
  ['', 'user-'],
] as const
for (const [userId, profileId] of profileIds) {
  test(`the folder of user "${userId.slice(0, 20)}" is ${profileId.slice(0, 20)}`, () => {
    const folderName = sanitizeProfileId(userId)
    if (profileId.endsWith('-')) assert.match(folderName.slice(profileId.length), /^[0-9a-f]{12}$/)
    assert.equal(folderName.slice(0, profileId.length), profileId)
  })
}

const userDataFolders = [
  { platform: 'darwin', environment: { HOME: '/u' }, folder: '/u/Library/Application Support/Tarvio' },
  { platform: 'linux', environment: { HOME: '/u' }, folder: '/u/.config/Tarvio' },
  { platform: 'linux', environment: { HOME: '/u', XDG_CONFIG_HOME: '/c' }, folder: '/c/Tarvio' },
  { platform: 'win32', environment: { APPDATA: '/roaming' }, folder: '/roaming/Tarvio' },
  { platform: 'linux', environment: { HOME: '/u', TARVIO_USER_DATA_PATH: '/data' }, folder: '/data' },
] as const
// The platform is passed in, so all rows run on one computer. The last row shows that
// TARVIO_USER_DATA_PATH goes before the platform's default and gets no application name appended.
for (const { platform, environment, folder } of userDataFolders) {
  test(`the app's data folder on ${platform} with ${Object.keys(environment)} is ${folder}`, () => {
    assert.equal(resolveUserDataPath(environment, 'Tarvio', platform), folder)
  })
}
