/** What the page's cloud sync asks of the main process, beside the agents. */
import type { PushToPages } from '../../../window-bridge/messages.ts'
import type { AccountProfiles } from '../accounts/account-profiles.ts'
import type { AnswerRequest } from '../page-calls.ts'
import { SyncFiles } from './sync-files.ts'

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getActiveProfile' | 'getAccountUserDataPath'>
  appVersion: string
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

/**
 * Has to be called once the accounts can be asked, but not once per account: the handlers look up
 * the profile and the folder when a request comes in.
 */
export function answerSyncRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { accounts, appVersion, broadcastToWindows } = dependencies
  const files = new SyncFiles({ ...dependencies, locate: (name) => accounts.getAccountUserDataPath(name) })

  // Null both without an active profile and for a profile that has no such id.
  answer('sync:user-id', () => accounts.getActiveProfile()?.clerkUserId ?? null)
  answer('sync:device-id-get', () => ({ id: files.readDeviceId() }))
  // The setters answer with ok: false for a value of the wrong shape as well as for a failed
  // write; only the latter is logged.
  answer('sync:device-id-set', (id) => ({ ok: files.writeDeviceId(id) }))
  answer('sync:migration-state-get', () => files.readMigrationState())
  answer('sync:migration-state-set', (state) => ({ ok: files.writeMigrationState(state) }))
  answer('sync:state-get-all-last-seen', () => files.getAllLastSeen())
  answer('sync:state-get-last-seen', (kind) => files.getLastSeen(kind))
  answer('sync:state-set-last-seen', (kind, value) => ({ ok: files.setSyncLastSeen(kind, value) }))
  answer('sync:app-version', () => appVersion)
  // The ok says that the request was broadcast to the windows. It does not wait for the migration
  // or tell how it ended.
  answer('sync:run-migration', () => {
    broadcastToWindows('sync:run-migration-request')
    return { ok: true }
  })
  // Its row does not say which of the many folders of notes it belongs to.
  answer('sync:apply-memory', () => ({ ok: false }))
}
