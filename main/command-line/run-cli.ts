/** Runs one command that the user has typed in a terminal. */
import { errorMessage } from '../../window-bridge/result.ts'
import { type CliMcpConfig, MAIN_CHAT_MCP_IDENTITY } from '../cli/mcp-config.ts'

type Options = { userDataPath: string; mcpConfig: CliMcpConfig }
/**
 * The outcome is returned and not printed here, so the caller has to write the text and end the
 * process with the code. 0 is done or help, 1 a registration that did not work, 2 a command that
 * was not understood.
 */
type CliResult = { exitCode: number; stdout: string }

export const USAGE = `Usage: tarvio <command> [options]

Commands:
  mcp enable --for <claude-code|gemini-cli|codex>
      Register the tarvio-vault MCP server with the target CLI.
      codex is deferred to Phase 6.5.
`

export function runCli(args: string[], options: Options): CliResult {
  // Missing words become empty strings, so that no command at all falls under the help case below.
  const [first = '', second = '', ...rest] = args
  if (['', 'help', '--help', '-h'].includes(first)) return { exitCode: 0, stdout: USAGE }
  if (first !== 'mcp' || second !== 'enable') {
    return { exitCode: 2, stdout: `Unknown command: ${first} ${second}\n\n${USAGE}` }
  }
  // Without the check, indexOf would give -1 and the word at index 0 would be taken: "mcp enable
  // codex" would pass as if --for stood there. With --for as the last word the result is
  // undefined, as when it is missing.
  const target = rest.includes('--for') ? rest[rest.indexOf('--for') + 1] : undefined
  if (target === undefined) {
    return { exitCode: 2, stdout: `tarvio mcp enable requires --for <claude-code|gemini-cli|codex>\n${USAGE}` }
  }
  return enableVaultMcp(target, options)
}

function enableVaultMcp(target: string, { userDataPath, mcpConfig }: Options): CliResult {
  switch (target) {
    case 'claude-code':
      return register(
        'Claude Code',
        () => mcpConfig.writeClaudeMcpConfig(userDataPath, MAIN_CHAT_MCP_IDENTITY),
        'Restart Claude Code to pick up the new server.',
      )
    case 'gemini-cli':
    case 'gemini':
      return register(
        'Gemini CLI',
        () => mcpConfig.writeGeminiMcpConfig(userDataPath),
        'Gemini CLI will pick up the new server on next invocation.',
      )
    case 'codex':
      return lines(
        0,
        'Codex vault registration ships in Phase 6.5.',
        'Use Claude Code or Gemini CLI for vault access today.',
      )
    default:
      return lines(2, `Unknown --for target: ${target}. Valid: claude-code, gemini-cli, codex.`)
  }

  // Takes the writing as a function, so that nothing is written before the vault is known to be
  // on, and an error in it becomes exit code 1 with the reason.
  function register(cli: string, writeConfig: () => string, whatNext: string): CliResult {
    if (!mcpConfig.vaultEnabled) return lines(1, 'The vault is switched off: TARVIO_VAULT_MCP_ENABLED is "false".')
    try {
      const path = writeConfig()
      return lines(0, `tarvio_vault MCP server registered for ${cli}.`, `Config path: ${path}`, whatNext)
    } catch (error) {
      return lines(1, `tarvio_vault could not be registered for ${cli}: ${errorMessage(error)}`)
    }
  }
}

/**
 * Ends the text with a line break, as a terminal expects of output.
 */
function lines(exitCode: number, ...text: string[]): CliResult {
  return { exitCode, stdout: `${text.join('\n')}\n` }
}
