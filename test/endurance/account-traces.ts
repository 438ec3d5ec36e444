/** Looks for a word in all that one account can see: what its pages show and may ask, what reaches them, and its files. */
import { existsSync, globSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const SHOWN_AROUND = 100

/** Answers where the word stands, with what is around it; null where it does not. */
export async function findInPage(page: Page, word: string): Promise<string | null> {
  const texts = await page.evaluate(async () => {
    const conversations = await tarvio.chatListConversations(10_000)
    const sessions = await tarvio.listSessions()
    const graph = await tarvio.memoryGraph()
    const known = {
      conversations,
      sessions,
      graph,
      messages: await Promise.all(conversations.map(({ id }) => tarvio.chatGetMessages(id))),
      timelines: await Promise.all(sessions.map(({ sessionId }) => tarvio.loadSession(sessionId))),
      memories: await Promise.all(graph.nodes.map((node) => tarvio.memoryGraphNode(node))),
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
    return Object.entries(known).map(([name, value]) => [name, JSON.stringify(value)] as const)
  })
  for (const [name, text] of [...texts, ['page', await page.content()] as const]) {
    const found = showAround(text, word)
    if (found) return `${name}: ${found}`
  }
  return null
}

/** The files below the folder that hold the word. */
export function findInFiles(folder: string, word: string, exclude: string[] = []): string[] {
  if (!existsSync(folder)) return []
  const files = globSync('**/*', { cwd: folder, exclude }).filter((path) => {
    const file = statSync(join(folder, path), { throwIfNoEntry: false })
    return file?.isFile() && readFileSync(join(folder, path)).includes(word)
  })
  return files.map((path) => join(folder, path))
}

export function showAround(text: string, word: string): string | null {
  const at = text.indexOf(word)
  return at < 0 ? null : text.slice(Math.max(0, at - SHOWN_AROUND), at + SHOWN_AROUND)
}
