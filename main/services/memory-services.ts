/** What the app remembers, the model by which it finds that again, and the vault, in which other programs read it. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { EditedNotes } from '../agents/files/edited-notes.ts'
import type { AccountProfiles } from '../app/accounts/account-profiles.ts'
import type { UserFacts } from '../engine/index.ts'
import { createEmbeddingFunction, MemorySync, OrganisationMemories } from '../memory/index.ts'
import { answerMemoryRequests } from '../memory/memory-requests.ts'
import { createVaultLint, VaultRpc } from '../vault/index.ts'
import type { createMemorySweeps } from './memory-sweeps.ts'
import type { ServedPages } from './served-pages.ts'

type Dependencies = { accounts: AccountProfiles; logMain: (message: string) => void }

/**
 * The order follows what each part is given: the embedding function goes into the organisation
 * memories, and these go with the vault lint into the vault RPC.
 */
export function createMemoryServices({ accounts, logMain }: Dependencies) {
  const common = { now: Date.now, log: logMain }
  // Accounts share the model: it is large, and holds nothing of theirs.
  const modelsFolder = join(accounts.getDeviceUserDataPath(), 'models')
  const embedText = createEmbeddingFunction({ modelsFolder, ...common })
  const organisationMemories = new OrganisationMemories({ accounts, embedFn: embedText, ...common })
  const vaultLint = createVaultLint({ environment: process.env, log: logMain })
  const vaultRpc = new VaultRpc({
    homeFolder: homedir(),
    environment: process.env,
    // Asked anew at each call, so the vault gets the memory service that the organisation memories
    // hold at that moment, not the one they had when this was built.
    memoryService: () => organisationMemories.memoryService,
    vaultLint,
    // A clock for measuring spans: unlike `Date.now` it does not jump when the system time is set.
    // The arrow keeps `performance` as the receiver of `now`.
    steadyNow: () => performance.now(),
    log: logMain,
  })
  return { embedText, organisationMemories, memorySync: new MemorySync(common), vaultLint, vaultRpc }
}

type MemoryPages = ServedPages &
  Omit<ReturnType<typeof createMemoryServices>, 'embedText'> &
  ReturnType<typeof createMemorySweeps> & { userFacts: UserFacts; editedNotes: EditedNotes }

export function serveMemoryPages(services: MemoryPages): void {
  // The handlers take two services by other names: `userFacts` as `mainChatMemory` and `vaultLint`
  // as `lintUserMemories`. The spread below still passes both under their first names too.
  const { pageCalls, userFacts: mainChatMemory, vaultLint: lintUserMemories } = services
  answerMemoryRequests(pageCalls.answer, { ...services, mainChatMemory, lintUserMemories })
}
