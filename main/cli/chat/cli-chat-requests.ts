/** The pages' requests about chat tabs that a coding CLI serves. Each CLI takes its arguments in an order of its own. */
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type { AnswerRequest } from '../../app/page-calls.ts'
import type { PickedPaths } from '../../app/picked-paths.ts'
import type { FactExtraction, TarvioEngine, UserFacts } from '../../engine/index.ts'
import type { CliMcpConfig } from '../mcp-config.ts'
import { readSentPrompt } from '../prompts/sent-prompt.ts'
import type { ClaudeCodeManager } from './claude-code-manager.ts'
import type { MessageSessions } from './message-sessions.ts'
import type { OllamaClaudeBridge } from './ollama-claude-bridge.ts'

type Dependencies = {
  claudeCodeManager: ClaudeCodeManager
  codexManager: MessageSessions
  geminiManager: MessageSessions
  ollamaClaudeBridge: OllamaClaudeBridge
  userFacts: Pick<UserFacts, 'getUserMemoryCliPrefix'>
  factExtraction: Pick<FactExtraction, 'extractUserMemoryFromText'>
  tarvioEngine: Pick<TarvioEngine, 'noteCliPrompt'>
  cliMcpConfig: CliMcpConfig
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot'>
  pickedPaths: Pick<PickedPaths, 'grantPickedPath'>
  logMain: (message: string) => void
}

type GeminiMcpReply = { ok: true; settingsPath: string } | { ok: false; error: string }

export function answerCliChatRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { claudeCodeManager, codexManager, geminiManager, ollamaClaudeBridge, logMain } = dependencies
  const { userFacts, factExtraction, tarvioEngine } = dependencies

  /** What is known of the user stands before the prompt, and what the prompt tells of them is learnt. */
  const withUserFacts = (prompt: string) => {
    void factExtraction.extractUserMemoryFromText(readSentPrompt(prompt).text)
    return userFacts.getUserMemoryCliPrefix() + prompt
  }

  /** The last of `prompts` follows. Without one, a plan is carried out where the user has asked for it. */
  const notePrompt = (tabId: string, prompts: string[] = []) => {
    if (prompts.at(-1)) tarvioEngine.noteCliPrompt(tabId)
  }

  answer('dori:claude-code-start', (tabId, folder, digest, model, permissionMode, prompts) => {
    logMain(
      `IPC CLAUDE_CODE_START: tab=${tabId} cwd=${folder || '~'} model=${model || 'default'} perm=${permissionMode || 'default'}`,
    )
    notePrompt(tabId, prompts)
    return claudeCodeManager.startSession({ tabId, folder, digest, model, permissionMode, prompts })
  })
  answer('dori:claude-code-send', (prompt, tabId) => {
    logMain(`IPC CLAUDE_CODE_SEND: tab=${tabId}`)
    return claudeCodeManager.sendMessage(withUserFacts(prompt), tabId)
  })
  answer('dori:claude-code-stop', (tabId) => {
    logMain(`IPC CLAUDE_CODE_STOP: tab=${tabId}`)
    claudeCodeManager.endSession(tabId)
  })

  answer('dori:codex-start', (tabId, digest, folder, model, prompts) => {
    logMain(`IPC CODEX_START: tab=${tabId} cwd=${folder || '~'} model=${model || 'default'}`)
    notePrompt(tabId, prompts)
    return codexManager.startSession(tabId, { digest, prompts, folder, model })
  })
  answer('dori:codex-send', (prompt, tabId, { images = [] } = {}) => {
    logMain(`IPC CODEX_SEND: tab=${tabId}${images.length ? ` images=${images.length}` : ''}`)
    return codexManager.sendMessage(withUserFacts(prompt), tabId, { images })
  })
  answer('dori:codex-stop', (tabId) => {
    logMain(`IPC CODEX_STOP: tab=${tabId}`)
    codexManager.endSession(tabId)
  })

  answer('dori:gemini-start', (tabId, model, digest, folder, prompts) => {
    logMain(`IPC GEMINI_START: tab=${tabId} cwd=${folder || '~'} model=${model || 'default'}`)
    notePrompt(tabId, prompts)
    return geminiManager.startSession(tabId, { digest, prompts, folder, ...(model && { model }) })
  })
  answer('dori:gemini-send', async (prompt, tabId, { files = [] } = {}) => {
    logMain(`IPC GEMINI_SEND: tab=${tabId}`)
    return (await geminiManager.sendMessage(withUserFacts(prompt), tabId, { files })) === true
  })
  answer('dori:gemini-stop', (tabId) => {
    logMain(`IPC GEMINI_STOP: tab=${tabId}`)
    geminiManager.endSession(tabId)
  })

  answer('dori:ollama-code-start', (tabId, folder, digest, permissionMode, model, prompts) => {
    const chosen = `perm=${permissionMode || 'bypassPermissions'} model=${model || 'default'}`
    logMain(`IPC OLLAMA_CODE_START: tab=${tabId} cwd=${folder || '~'} ${chosen}`)
    notePrompt(tabId, prompts)
    return ollamaClaudeBridge.start({ tabId, folder, digest, prompts, permissionMode, model })
  })
  answer('dori:ollama-code-send', (prompt, tabId) => {
    logMain(`IPC OLLAMA_CODE_SEND: tab=${tabId}`)
    return ollamaClaudeBridge.send(withUserFacts(prompt), tabId)
  })
  answer('dori:ollama-code-stop', () => {
    logMain('IPC OLLAMA_CODE_STOP')
    ollamaClaudeBridge.stop()
  })

  const { cliMcpConfig, accounts, pickedPaths } = dependencies
  answer('dori:gemini-mcp-enable', (): GeminiMcpReply => {
    try {
      return { ok: true, settingsPath: cliMcpConfig.writeGeminiMcpConfig(accounts.getAccountUserDataRoot()) }
    } catch (error) {
      return { ok: false, error: errorMessage(error) }
    }
  })
  answer('dori:gemini-mcp-verify', () => cliMcpConfig.verifyGeminiMcpConfig())
  answer('dori:gemini-mcp-fallback-snippet', () => {
    const snippet = cliMcpConfig.buildGeminiMcpFallbackSnippet(accounts.getAccountUserDataRoot())
    pickedPaths.grantPickedPath(snippet.settingsPath) // the page offers to open it
    return snippet
  })
}
