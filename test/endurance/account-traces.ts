/** Looks for a word in all that one account can see: what its pages show and may ask, what reaches them, and its files. */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { VaultRpcClient } from '../../main/vault/vault-rpc-client.ts'
import { getVaultRpcSocketPath } from '../../main/vault/vault-settings.ts'
import type { MemoryGraphTable } from '../../window-bridge/memory.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import { MAX_WAIT_MS } from '../app/device.ts'
import { listFiles } from './list-files.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const SHOWN_AROUND = 100

/** Answers where the word stands, with what is around it; null where it does not. */
export async function findInPage(page: Page, word: string): Promise<string | null> {
  // The callback runs inside the page and so reaches only what the bridge offers there. A call
  // that rejects fails the whole search, so a place that could not be read is not mistaken for one
  // without the word.
  const texts = await page.evaluate(async () => {
    const conversations = await tarvio.chatListConversations(10_000)
    const sessions = await tarvio.listSessions()
    const channels = await tarvio.channelsList()
    const agents = await tarvio.listAgents()
    // The graph arrives as gzipped JSON in base64. `atob` gives one character per byte, so the
    // character codes are the bytes to unpack.
    const packedGraph = new Blob([
      Uint8Array.from(atob(await tarvio.memoryGraph()), (character) => character.charCodeAt(0)),
    ])
    const graph = (await new Response(
      packedGraph.stream().pipeThrough(new DecompressionStream('gzip')),
    ).json()) as MemoryGraphTable
    // Nodes are stored as parallel columns: with `file[2]` = 0, node 2 is asked for below with the
    // fields of `graph.files[0]` and the key `keys[2]`.
    const { file, key: keys } = graph.nodes
    const known = {
      conversations,
      sessions,
      graph,
      messages: await Promise.all(conversations.map(({ id }) => tarvio.chatGetMessages(id))),
      channels,
      channelMessages: await Promise.all(channels.map(({ id }) => tarvio.channelsListMessages(id))),
      agents,
      ofAgents: await Promise.all(
        agents.map(async ({ id }) => [
          await tarvio.getAgentRunLedger(id, 100),
          await tarvio.getAgentTaskLedger(id, 100),
          await tarvio.getAgentTranscript(id),
          await tarvio.getAgentMemoryTopics(id),
        ]),
      ),
      organisation: [await tarvio.departmentList(), await tarvio.getDivisions(), await tarvio.getOrgs()],
      deliveries: [await tarvio.listDeliveries({ limit: 5_000 }), await tarvio.listPendingReviews()],
      events: await tarvio.listAgentEvents(),
      timelines: await Promise.all(sessions.map(({ sessionId }) => tarvio.loadSession(sessionId))),
      memories: await Promise.all(
        keys.map((key, node) => tarvio.memoryGraphNode({ ...graph.files[file[node]!]!, key })),
      ),
      staged: await tarvio.memoryStagingList(),
      lint: await tarvio.memoryLint(),
      providers: await tarvio.getProviders(),
      models: await tarvio.getAvailableModels(),
      savedModel: await tarvio.getSavedModel(),
      endpoints: await tarvio.customApiList(),
      costs: [await tarvio.getUsageSummary(), await tarvio.getUsageEntries(100_000)],
      account: await tarvio.tarvioAccountGet(),
      app: [await tarvio.start(), await tarvio.status(), await tarvio.getDiagnostics()],
      storage: [{ ...localStorage }, { ...sessionStorage }],
    }
    // The word is sought in JSON text, so it must hold nothing that JSON escapes, such as quotes
    // or line breaks. The names are kept to tell in which place it was found.
    return Object.entries(known).map(([name, value]) => [name, JSON.stringify(value)] as const)
  })
  for (const [name, text] of [...texts, ['page', await page.content()] as const]) {
    const found = showAround(text, word)
    if (found) return `${name}: ${found}`
  }
  return null
}

/** Looks in what the app tells coding CLIs. */
export async function findInVault(home: string, word: string): Promise<string | null> {
  const vault = new VaultRpcClient({ socketPath: getVaultRpcSocketPath({}, home), timeoutMs: MAX_WAIT_MS })
  try {
    const known = [await vault.call('vault.graph'), await vault.call('vault.search', { query: 'User' })]
    return showAround(JSON.stringify(known), word)
  } finally {
    // Also reached when a call fails, so that the connection does not outlive the search.
    await vault.close()
  }
}

/**
 * Looks through all that the app has stored, but for the browser's own files: each word must stand in the folders of one
 * account only, and nowhere else.
 */
export function findMisplaced(home: string, words: string[]): string[] {
  const folders = ['.config/Tarvio/profiles', '.tarvio/users'].map((folder) => join(home, folder))
  // Both folders must exist by now, since `readdirSync` throws on a missing one.
  const accounts = folders.flatMap((folder) => readdirSync(folder).map((account) => join(folder, account)))
  const ofAccounts = accounts.flatMap((account) => {
    const found = words.map((word) => findInFiles(account, word))
    // With two words, an account folder with hits in [3, 0] files is in order, while [3, 1] is
    // mixed and all four hits are reported, as it can't be told which word is the stranger. The
    // signed-out folder belongs to nobody, so there a single hit is enough.
    const isMixed =
      found.every((files) => files.length > 0) || (account.endsWith('__signed_out__') && found.flat().length)
    return isMixed ? found.flat() : []
  })
  // Outside the account folders a single hit of either word counts. Those folders were judged
  // above and are excluded here, or every rightful file would be reported too.
  const shared = ['.config/Tarvio', '.tarvio'].flatMap((folder) =>
    words.flatMap((word) => findInFiles(join(home, folder), word, ['profiles', 'users', 'chromium'])),
  )
  return [...ofAccounts, ...shared]
}

function findInFiles(folder: string, word: string, exclude?: string[]): string[] {
  const paths = listFiles(folder, exclude).map((path) => join(folder, path))
  // A running app may delete a file after it was listed, hence the check before reading. Files are
  // searched as raw bytes, so databases and other binary files can be looked through as well.
  return paths.filter((path) => existsSync(path) && readFileSync(path).includes(word))
}

export function showAround(text: string, word: string): string | null {
  // A word at 250 gives the characters from 150 up to 350, one at 30 those from 0 up to 130.
  // Without `Math.max` the start would be -70, which `slice` counts from the end of the text.
  const at = text.indexOf(word)
  return at < 0 ? null : text.slice(Math.max(0, at - SHOWN_AROUND), at + SHOWN_AROUND)
}
