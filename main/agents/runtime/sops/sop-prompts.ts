/*
 * Turns procedures into text for an agent's prompt. A department's procedures are quoted in part,
 * while an agent's own are merely listed, with the instruction to load one through read_sop.
 */
import type { SopRecord } from '../../../../window-bridge/sops.ts'
import { clip } from '../clip.ts'
import { listForPrompt } from '../markdown-files.ts'
import type { AgentSopRecord } from './agent-sop-store.ts'

/**
 * Procedures after the fifth are dropped, and the prompt doesn't mention them. The order of the
 * list decides which stay: listSOPs sorts by name.
 */
const MAX_SHOWN_SOPS = 5
const MAX_SHOWN_LENGTH = 500

/** The beginnings of a department's procedures. Empty without any. */
export function buildSopPromptSection(sops: SopRecord[]): string {
  if (sops.length === 0) return ''
  const shown = sops
    .slice(0, MAX_SHOWN_SOPS)
    .map(({ name, content }) => `### ${name}\n${clip(content.trim(), MAX_SHOWN_LENGTH)}\n`)
  return `## Department SOPs\n${shown.join('\n')}\n`
}

/** The names of an agent's own procedures. Empty without any. */
export function buildAgentSopsManifest(sops: AgentSopRecord[]): string {
  if (sops.length === 0) return ''
  return `## Primary SOPs (your procedures — check these first)
These are your standard operating procedures for recurring work. When the current task matches one of them, load it first, before anything else. Call the read_sop tool with its name to load the full procedure.

${listForPrompt(sops).join('\n')}
`
}
