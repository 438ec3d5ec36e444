/** What the tools need of a computer, in folders of their own. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { FakePrograms } from '../../../test/fakes/local-programs.ts'
import type { ToolTurn } from '../builtin-tool.ts'

export function createTestDevice(t: Pick<TestContext, 'after'>) {
  // "$&" would be replaced if a path were put into a text carelessly.
  const homeFolder = mkdtempSync(join(tmpdir(), 'tarvio-tools-$&-'))
  t.after(() => rmSync(homeFolder, { recursive: true }))
  const environment: NodeJS.ProcessEnv = { ...process.env }
  return { homeFolder, environment, platform: process.platform, programs: new FakePrograms(homeFolder) }
}

/** The whole text whose beginning a tool has answered; empty when that was all. */
export function takeWhole(answer: Record<string, unknown>): string {
  const [path] = /\/\S+\.txt/.exec(String(answer['note'])) ?? []
  if (!path) return ''
  const text = readFileSync(path, 'utf8')
  rmSync(path)
  return text
}

export const turn = {
  session: { projectPath: null } as ToolTurn['session'],
  signal: new AbortController().signal,
} as ToolTurn
