import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import type { AccountProfiles } from './accounts/account-profiles.ts'
import type { Attempt } from './attempt.ts'
import type { Log } from './log.ts'

/** What stands before any service does. */
export type Frame = {
  shell: DesktopShell
  accounts: AccountProfiles
  log: Log
  logMain: (message: string) => void
  attempt: Attempt
  /** A development server's pages in place of the built ones. */
  devAddress?: string
  /** Logs what happens to the overlay across desktops and displays. */
  spacesDebug: boolean
}
