/*
 * Connects the account requests of the pages to the objects that carry them out, with one channel
 * to check a CLI and one to sign in to it. Claude Code, Codex and Gemini go through `cliAccounts`,
 * Ollama through its own sign-in.
 */
import type { AnswerRequest } from '../app/page-calls.ts'
import type { OllamaSignIn } from '../providers/ollama/ollama-sign-in.ts'
import type { CliAccounts } from './cli-accounts.ts'

type Dependencies = { cliAccounts: CliAccounts; ollamaSignIn: OllamaSignIn }

export function answerCliAccountRequests(answer: AnswerRequest, { cliAccounts, ollamaSignIn }: Dependencies): void {
  answer('dori:claude-code-check', () => cliAccounts.checkClaudeCode())
  answer('dori:claude-code-auth', () => cliAccounts.signInToClaudeCode())
  answer('dori:codex-check', () => cliAccounts.checkCodex())
  answer('dori:codex-auth', () => cliAccounts.signInToCodex())
  answer('dori:gemini-check', () => cliAccounts.checkGemini())
  answer('dori:gemini-auth', () => cliAccounts.signInToGemini())
  answer('dori:ollama-check', () => ollamaSignIn.getOllamaInstallStatus())
  answer('dori:ollama-auth', () => ollamaSignIn.runOllamaSignin())
}
