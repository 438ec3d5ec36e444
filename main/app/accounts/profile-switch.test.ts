import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { Services } from '../../services.ts'
import { createAttempt } from '../attempt.ts'
import { AccountProfiles } from './account-profiles.ts'
import { ProfileSwitch } from './profile-switch.ts'

let folder: string
let logged: string[]
let accounts: AccountProfiles
let profileSwitch: ProfileSwitch
let chats: Chats
let departments: Departments
/** Those that are loaded. */
let agents: string[]
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-switch-'))
  logged = []
  const log = (message: string) => logged.push(message)
  accounts = new AccountProfiles({ shellUserDataFolder: () => folder, homeFolder: folder, environment: {}, log })
  accounts.restoreActiveProfileAtBoot('boot')
  chats = new Chats()
  departments = new Departments()
  agents = []
  const services = servicesWith({
    chatHistory: { closeChatsDb: () => chats.close() },
    departmentRegistry: { resetForCurrentProfile: () => departments.load() },
    agentManager: {
      unloadForProfileSwitch() {
        agents = []
        throw new Error('stuck')
      },
      reloadForCurrentProfile() {
        assert.deepEqual(agents, [])
        return nextTurn()
      },
    },
    mcpClient: { closeAll: () => nextTurn() },
    likes: { resetLikesForAccountProfile: () => nextTurn() },
  })
  profileSwitch = new ProfileSwitch({ accounts, services: () => services, attempt: createAttempt(log), log })
})
afterEach(() => {
  chats.close()
  rmSync(folder, { recursive: true })
})

/** Opens the file of the mounted account on first use and keeps it open, as the app's stores do. */
class Chats {
  #openFile: DatabaseSync | undefined
  add(text: string) {
    this.#openFile ??= openChats(accounts.getAccountUserDataPath('tarvio-chats.db'))
    this.#openFile.prepare('INSERT INTO chats VALUES (?)').run(text)
  }
  close() {
    this.#openFile?.close()
    this.#openFile = undefined
  }
}

function openChats(path: string) {
  const database = new DatabaseSync(path)
  database.exec('CREATE TABLE IF NOT EXISTS chats (text TEXT)')
  return database
}

/** Holds a list in memory and saves it whole at every change, as the departments do. */
class Departments {
  #names: string[] = []
  add(name: string) {
    this.#names.push(name)
    writeFileAtomically(accounts.getAccountTarvioPath('departments.json'), JSON.stringify(this.#names))
  }
  load() {
    const file = readJsonFile(accounts.getAccountTarvioPath('departments.json'))
    this.#names = file.ok ? (file.value as string[]) : []
  }
}

/** Every service that is not given does nothing. */
function servicesWith(given: Record<string, Record<string, () => unknown>>): Services {
  const idle = new Proxy(() => {}, { get: () => () => {} })
  const filled = ([name, members]: [string, object]) => [
    name,
    new Proxy(members, { get: (own, key) => Reflect.get(own, key) ?? idle }),
  ]
  return new Proxy(Object.fromEntries(Object.entries(given).map(filled)), {
    get: (own, name) => Reflect.get(own, name) ?? idle,
  })
}

/** Whose entries lie in an account's files. */
function findOwners(profileId: string) {
  const database = openChats(join(folder, 'profiles', profileId, 'tarvio-chats.db'))
  const chats = database.prepare('SELECT DISTINCT text FROM chats').all()
  database.close()
  const names = JSON.parse(readFileSync(join(folder, '.tarvio', 'users', profileId, 'departments.json'), 'utf8'))
  return [...new Set([...chats.map(({ text }) => text), ...names])]
}

test('each account keeps its own data while pages go on working through switches that fail in the middle', async () => {
  let isOpen = true
  const page = (async () => {
    while (isOpen) {
      chats.add(accounts.getCurrentAccountId())
      departments.add(accounts.getCurrentAccountId())
      agents.push(accounts.getCurrentAccountId())
      await nextTurn()
    }
  })()

  await profileSwitch.queueProfileSwitch('user_A', 'test')
  const obstacle = join(folder, 'profiles', 'user_B')
  writeFileSync(obstacle, '')
  await assert.rejects(profileSwitch.queueProfileSwitch('user_B', 'test'))
  assert.equal(accounts.getActiveProfile(), null)
  rmSync(obstacle)
  for (const userId of ['user_B', 'user_A', null, 'user_B']) await profileSwitch.queueProfileSwitch(userId, 'test')
  isOpen = false
  await page

  for (const profileId of ['user_A', 'user_B', '__signed_out__']) assert.deepEqual(findOwners(profileId), [profileId])
  assert.ok(logged.includes('[profiles] agent unload failed: stuck'))
  assert.ok(!logged.some((line) => line.startsWith('[profiles] agent reload failed')))
  assert.ok(logged.some((line) => line.startsWith('[profiles] likes reset is asynchronous')))
})

test('switches run one after the other, a failed one blocks none, and a needless one stops nothing', async () => {
  writeFileSync(join(folder, 'profiles', 'user_B'), '')
  const users = [null, 'user_A', ' user_A', 'user_B', 'user_C', '']
  const results = await Promise.allSettled(users.map((userId) => profileSwitch.queueProfileSwitch(userId, 'test')))
  assert.deepEqual(
    results.map(({ status }) => status === 'fulfilled'),
    [true, true, true, false, true, true],
  )
  assert.deepEqual(
    logged
      .filter((line) => !/failed|remounted|could not|asynchronous/.test(line))
      .map((line) => line.replace('[profiles] ', '')),
    [
      'signed-out profile already active (test)',
      'switching profile (test) -> signed-in',
      'mounted user_A',
      'profile already mounted for user_A (test)',
      'switching profile (test) -> signed-in',
      'switching profile (test) -> signed-in',
      'mounted user_C',
      'switching profile (test) -> signed-out',
      'cleared signed-in profile',
    ],
  )
})
