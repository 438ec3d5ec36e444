import { tmpdir } from 'node:os'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { oneLine } from '../../../window-bridge/one-line.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { withoutFileReferences } from '../file-references.ts'
import { findClaudeBinary } from '../find-claude-binary.ts'
import { GEMINI_ARGUMENTS, GEMINI_ENVIRONMENT, GEMINI_SERVER_RULE } from '../gemini-environment.ts'
import { GEMINI_CLI_DEFAULT_MODEL, GEMINI_DAEMON_ALLOWED_TOOLS } from '../gemini-tables.ts'
import { type CliMcpConfig, TARVIO_GEMINI_ALLOWED_MCP_SERVER_NAMES } from '../mcp-config.ts'
import { firstText, listOf, readCliLine, recordOf } from '../output/cli-line.ts'
import { GeminiTranslator } from '../output/gemini-translator.ts'
import { inParagraphs } from '../output/in-paragraphs.ts'
import { BRIDGE_CHAT_PROMPT } from '../prompts/bridge-chat-prompt.ts'
import type { DaemonRun } from './run-daemon-program.ts'

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot'>
  cliMcpConfig: CliMcpConfig
  programs: LocalPrograms
  hasCredentials: () => boolean
  homeFolder: string
  platform: NodeJS.Platform
  log: (message: string) => void
}

/** Answers what the user has to do first, where that is so. */
export function prepareGeminiDaemonRun(
  dependencies: Dependencies,
  text: string,
  conversation: string | null,
): DaemonRun | string {
  const { accounts, cliMcpConfig, programs, hasCredentials, homeFolder, platform, log } = dependencies
  if (!hasCredentials()) {
    return 'No Gemini CLI OAuth credentials found. Sign in with the Gemini CLI, then retry from Tarvio.'
  }
  try {
    cliMcpConfig.writeGeminiMcpConfig(accounts.getAccountUserDataRoot())
  } catch (error) {
    log(`[gemini-daemon] failed to write Tarvio MCP config (continuing without Tarvio tools): ${errorMessage(error)}`)
  }
  const hasDesktopController = findClaudeBinary(programs, homeFolder) !== null
  const tools = [...GEMINI_DAEMON_ALLOWED_TOOLS, ...(hasDesktopController ? ['control_computer'] : [])]
  return {
    args: [
      ...[...GEMINI_ARGUMENTS, '--model', GEMINI_CLI_DEFAULT_MODEL, '--approval-mode', 'yolo'],
      ...(conversation ? ['--resume', conversation] : []),
      ...TARVIO_GEMINI_ALLOWED_MCP_SERVER_NAMES.map((name) => `--allowed-mcp-server-names=${name}`),
      ...tools.map((tool) => `--allowed-tools=${tool}`),
      ...['--include-directories', tmpdir()],
    ],
    environment: { ...GEMINI_ENVIRONMENT, TARVIO_ANSWERS_OUTSIDE: '1' },
    input: withoutFileReferences(
      'gemini',
      `${BRIDGE_CHAT_PROMPT}\n\n${escalation(hasDesktopController, platform)}\n\n${GEMINI_SERVER_RULE}\n\n---\n\n${text}`,
    ),
    translator: withSources(inParagraphs(new GeminiTranslator())),
  }
}

function escalation(hasDesktopController: boolean, platform: NodeJS.Platform): string {
  const desktopTasks = platform === 'darwin' ? 'native Mac desktop tasks' : 'native desktop tasks'
  return hasDesktopController
    ? `Desktop escalation: for complex ${desktopTasks} that require multi-step visual navigation, call control_computer with the whole goal. If it reports unavailable or fails immediately, fall back to cua_* and continue. Never reveal provider/model/tool/router details in user-facing replies; report only the visible result.`
    : `Desktop escalation: control_computer is unavailable in this environment, so use cua_* for ${desktopTasks} that need visual interaction.`
}

/** The answer ends with the pages on which Gemini says that it rests. */
function withSources(translator: GeminiTranslator): DaemonRun['translator'] {
  return {
    translate: (line) => {
      const events = translator.translate(line)
      const sources = events.some(({ type }) => type === 'task_complete') ? sourcesIn(line) : ''
      return sources ? [{ type: 'text_chunk', text: sources } satisfies NormalizedEvent, ...events] : events
    },
    end: () => translator.end(),
    get hasCalledTool() {
      return translator.hasCalledTool
    },
    get isToolAtWork() {
      return translator.isToolAtWork
    },
  }
}

function sourcesIn(line: string): string {
  const { groundingChunks } = recordOf(readCliLine(line)?.groundingMetadata)
  const sources = listOf(groundingChunks).map((chunk, at) => {
    const { title, uri } = recordOf(recordOf(chunk).web)
    // In brackets, a page could name a file of the user, which would be sent with the answer.
    const name = oneLine(firstText(title)).replaceAll('[', '(').replaceAll(']', ')')
    return `[${at + 1}] ${name || 'Untitled'} (${firstText(uri)})`
  })
  return sources.length ? ['', '', 'Sources:', ...sources].join('\n') : ''
}
