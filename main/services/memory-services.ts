/** What the app remembers, and the model by which it finds that again. */
import { join } from 'node:path'
import type { AccountProfiles } from '../app/accounts/account-profiles.ts'
import { createEmbeddingFunction, MemorySync, OrganisationMemories } from '../memory/index.ts'

type Dependencies = { accounts: AccountProfiles; logMain: (message: string) => void }

export function createMemoryServices({ accounts, logMain }: Dependencies) {
  const common = { now: Date.now, log: logMain }
  // Accounts share the model: it is large, and holds nothing of theirs.
  const modelsFolder = join(accounts.getDeviceUserDataPath(), 'models')
  const embedText = createEmbeddingFunction({ modelsFolder, ...common })
  const organisationMemories = new OrganisationMemories({ accounts, embedFn: embedText, ...common })
  return { embedText, organisationMemories, memorySync: new MemorySync(common) }
}
