/** Gives the Gemini CLI the tools of Tarvio, and proves that it has them. */
import { create } from 'zustand'
import type { GeminiMcpSnippet } from '../../../window-bridge/cli-sessions.ts'
import type { LocalClisBridge } from '../../../window-bridge/local-clis-bridge.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'

export type GeminiSetupStage = 'enabling' | 'verifying' | 'success' | 'error'

type Progress = {
  stage: GeminiSetupStage
  /** Why it failed. */
  error: string
  /** For doing it by hand. */
  fallback: GeminiMcpSnippet | null
}

type GeminiSetup = Progress & {
  /** Starts anew. What an earlier run still learns changes nothing. */
  run(): Promise<void>
  cancel(): void
}

type Bridge = Pick<LocalClisBridge, 'geminiMcpEnable' | 'geminiMcpVerify' | 'geminiMcpFallbackSnippet'>

const BEGINNING: Progress = { stage: 'enabling', error: '', fallback: null }

export function createGeminiSetup(bridge: Bridge) {
  let latestRun = 0
  return create<GeminiSetup>((set) => ({
    ...BEGINNING,
    async run() {
      const run = ++latestRun
      const show = (fields: Partial<Progress>) => run === latestRun && set(fields)
      show(BEGINNING)
      const error = await setUp(bridge, () => show({ stage: 'verifying' })).catch(errorMessage)
      if (error === null) return void show({ stage: 'success' })
      const fallback = await answerOf(bridge.geminiMcpFallbackSnippet())
      show({ stage: 'error', error, fallback: fallback ?? null })
    },
    cancel() {
      latestRun++
      set(BEGINNING)
    },
  }))
}

/** Answers what is amiss, or null. */
async function setUp(bridge: Bridge, onWritten: () => void): Promise<string | null> {
  const enabled = await bridge.geminiMcpEnable()
  if (!enabled.ok) return enabled.error || 'Could not write Gemini MCP config.'
  onWritten()
  const { ok, error, missing } = await bridge.geminiMcpVerify()
  if (ok) return null
  const names = missing.length ? ` Missing: ${missing.join(', ')}.` : ''
  return (error || 'Settings file did not contain Tarvio MCP entries.') + names
}
