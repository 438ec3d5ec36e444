/** Puts an account's data back to where the app kept it before there were accounts: the next to sign in takes it over. */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'

/** Of the sign-in, and what no account takes over. */
const LEFT_OUT = ['account.json', 'auth', 'logs']

/** Only while the app does not run. Without anybody signed in, nothing changes. */
export function makeDataOlder(home: string): void {
  const [settings, files] = [join(home, '.config/Tarvio'), join(home, '.tarvio')]
  const signedIn = join(settings, 'active-profile-v1.json')
  if (!existsSync(signedIn)) return
  const { profileId } = JSON.parse(readFileSync(signedIn, 'utf8'))
  for (const [folder, accounts] of [
    [settings, 'profiles'],
    [files, 'users'],
  ] as const) {
    const ofAccount = join(folder, accounts, profileId)
    for (const name of readdirSync(ofAccount)) {
      if (!LEFT_OUT.includes(name)) renameSync(join(ofAccount, name), join(folder, name))
    }
    rmSync(ofAccount, { recursive: true })
  }
  for (const path of [signedIn, join(files, 'profile-migration-v1.json')]) rmSync(path, { force: true })
}
