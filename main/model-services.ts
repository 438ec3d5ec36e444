/**
 * The services behind every model call. They stand apart from `services.ts` because the app's MCP server for media needs
 * them and nothing else of the app.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { SystemHost } from '../desktop/desktop-shell.ts'
import type { AccountProfiles } from './app/accounts/account-profiles.ts'
import type { CreditTracker, OllamaDaemon, PricingConfig } from './app/awaited-services.ts'
import { JsonRecordFile } from './files/json-record-file.ts'
import { notBuiltYet } from './not-built-yet.ts'
import { CustomApiStore } from './providers/custom-api-store.ts'
import { ProviderManager } from './providers/provider-manager.ts'

type Dependencies = {
  accounts: AccountProfiles
  secrets: SystemHost['secrets']
  log: (message: string) => void
}

/**
 * The provider manager and the caller get the same `preferences` object, and both stores of
 * provider data share `secrets`, so nothing here works on a second copy.
 */
export function createModelServices({ accounts, secrets, log }: Dependencies) {
  const pricingConfig = notBuiltYet<PricingConfig>('pricingConfig')
  const creditTracker = notBuiltYet<CreditTracker>('creditTracker')
  const ollamaDaemon = notBuiltYet<OllamaDaemon>('ollamaDaemon')

  const preferences = new JsonRecordFile({
    // Given as a function, so the account's path isn't fixed at the moment the services are made.
    locate: () => accounts.getAccountUserDataPath('preferences.json'),
    log: (message) => log(`[preferences] ${message}`),
  })
  const providerManager = new ProviderManager({
    preferences,
    secrets,
    // The key file's presence alone counts as signed in; its content isn't read. Each call looks
    // at the disk again, so a sign-in while the app runs is noticed.
    isOllamaSignedIn: () => existsSync(join(homedir(), '.ollama', 'id_ed25519')),
    environment: process.env,
    now: Date.now,
    log,
  })
  // Shared by the store and its file, so messages of both carry the same prefix.
  const customApiLog = (message: string) => log(`[custom-api] ${message}`)
  const customApiStore = new CustomApiStore({
    file: new JsonRecordFile({
      locate: () => accounts.getAccountUserDataPath('custom-api-providers.json'),
      log: customApiLog,
    }),
    secrets,
    now: Date.now,
    log: customApiLog,
  })

  return { pricingConfig, creditTracker, ollamaDaemon, preferences, providerManager, customApiStore }
}
