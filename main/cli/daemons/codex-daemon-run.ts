import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type { CodexKey } from '../codex-key.ts'
import { type CliMcpConfig, OUTSIDE_MCP_IDENTITY } from '../mcp-config.ts'
import { CodexTranslator } from '../output/codex-translator.ts'
import { inParagraphs } from '../output/in-paragraphs.ts'
import { BRIDGE_CHAT_PROMPT } from '../prompts/bridge-chat-prompt.ts'
import type { DaemonRun } from './run-daemon-program.ts'

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot'>
  cliMcpConfig: CliMcpConfig
  codexKey: CodexKey
  log: (message: string) => void
}

export function prepareCodexDaemonRun(
  { accounts, cliMcpConfig, codexKey, log }: Dependencies,
  text: string,
  conversation: string | null,
): DaemonRun {
  let mcpArguments: string[] = []
  try {
    mcpArguments = cliMcpConfig.buildCodexMcpArguments(accounts.getAccountUserDataRoot(), OUTSIDE_MCP_IDENTITY)
  } catch (error) {
    log(`[codex-daemon] failed to inject Tarvio MCP config (continuing without): ${errorMessage(error)}`)
  }
  return {
    args: [
      ...['exec', '--json', '--dangerously-bypass-approvals-and-sandbox'],
      ...mcpArguments,
      ...(conversation ? ['resume', conversation] : []),
      '-',
    ],
    environment: codexKey.environment(),
    input: `${BRIDGE_CHAT_PROMPT}\n\n---\n\n${text}`,
    translator: inParagraphs(new CodexTranslator({ showsThoughts: true })),
  }
}
