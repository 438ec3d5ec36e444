/*
 * Turns one chat message into a run of the Gemini command line program and judges how that run
 * went. `prepare` picks a model, gathers arguments, environment and input, and returns callbacks
 * that share the translator, the model and `isModelMissing`. The caller passes error lines to
 * `onErrorLine` while the program runs, then asks `shallRepeat`, and calls `judge` when that
 * declines. This order matters, as `shallRepeat` settles the flag by which `judge` words a
 * failure. The blocked models and the state of the MCP config outlive a message and are shared by
 * all tabs.
 */
import { statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, isAbsolute } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { humanizeCliError } from '../cli-errors.ts'
import { withoutFileReferences } from '../file-references.ts'
import { findClaudeBinary } from '../find-claude-binary.ts'
import { GEMINI_ARGUMENTS, GEMINI_ENVIRONMENT } from '../gemini-environment.ts'
import {
  GEMINI_CLI_ALLOWED_TOOLS,
  GEMINI_CLI_DEFAULT_MODEL,
  GEMINI_CLI_FALLBACK_MODELS,
  GEMINI_CLI_SUPPORTED_MODELS,
} from '../gemini-tables.ts'
import { type CliMcpConfig, TARVIO_GEMINI_ALLOWED_MCP_SERVER_NAMES } from '../mcp-config.ts'
import { withoutNotices } from '../output/cli-notices.ts'
import { GeminiTranslator } from '../output/gemini-translator.ts'
import { inParagraphs } from '../output/in-paragraphs.ts'
import { answerFrom } from '../output/plan-and-answer.ts'
import { geminiInstructions } from '../prompts/gemini-instructions.ts'
import type { SentPrompt } from '../prompts/sent-prompt.ts'
import { withSilentContext } from '../prompts/silent-context.ts'
import type { ExchangeNotes } from './exchange-notes.ts'
import type { Conversation, MessageEnd, MessageProgram, PreparedMessage } from './message-program.ts'
import { completed } from './message-run.ts'
import type { CliSendOptions } from './send-options.ts'

const NOTES_RECALLED = 3
/** Shorter ones seldom say enough to find a note by. */
const MIN_RECALLING_LENGTH = 100
/**
 * Without the `g` flag, `test` keeps no position between calls, so one pattern can check line
 * after line.
 */
const MODEL_NOT_FOUND = /ModelNotFoundError|Requested entity was not found/
const NO_MODEL_LEFT =
  'Gemini API rejected every available model. Your Google account may not have access to Gemini. Check your quota at https://aistudio.google.com/usage'

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot'>
  cliMcpConfig: CliMcpConfig
  programs: LocalPrograms
  notes: ExchangeNotes
  hasCredentials: () => boolean
  homeFolder: string
  platform: NodeJS.Platform
  log: (message: string) => void
}

/** Gemini takes no more than five, and a comma for the end of a path. */
const MAX_FOLDERS = 4

/** For a file, never the whole home folder: what stands in it could have the keys there read and sent away. */
function foldersOf(files: string[], homeFolder: string): string[] {
  // A folder stands for itself and a file for its parent. With the home folder `/home/ada`,
  // `/home/ada/letter.pdf` yields nothing, while `/home/ada/docs/a.pdf` yields `/home/ada/docs`.
  // Relative paths drop out first.
  const folders = files
    .filter(isAbsolute)
    .flatMap((path) => (isFolder(path) ? path : homeFolder.startsWith(dirname(path)) ? [] : dirname(path)))
  // Duplicates and folders with a comma go before the cut, so they take none of the four places.
  // The temporary folder that `prepare` adds is the fifth.
  return [...new Set(folders)].filter((folder) => !folder.includes(',')).slice(0, MAX_FOLDERS)
}

/**
 * A path that cannot be looked up counts as a file, so `foldersOf` goes on with its parent.
 */
function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false // it has gone meanwhile
  }
}

export class GeminiProgram implements MessageProgram {
  readonly name = 'gemini'
  readonly title = 'Gemini'
  /**
   * Every run names its model, also one that resumes a conversation, so a change of model need not
   * end it.
   */
  readonly bindsModel = false
  readonly #dependencies: Dependencies
  /** Google has refused them to this user. */
  readonly #blockedModels = new Set<string>()
  /**
   * While this is false, the next `prepare` writes the config.
   */
  #isMcpConfigWritten = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  canSignIn(): boolean {
    return this.#dependencies.hasCredentials()
  }

  /**
   * Refused models are those of the account that leaves, and the config was written for its data
   * root, so neither may carry over to the next one.
   */
  leaveAccount(): void {
    this.#blockedModels.clear()
    this.#isMcpConfigWritten = false
  }

  notifyConnectorStateChanged(): void {
    this.#isMcpConfigWritten = false
  }

  async prepare(
    { tabId, id, model: chosen = GEMINI_CLI_DEFAULT_MODEL, digest, news }: Conversation,
    prompt: SentPrompt,
    { memoryInput, files = [] }: CliSendOptions,
  ): Promise<PreparedMessage> {
    const { programs, notes, homeFolder, platform, log } = this.#dependencies
    this.#ensureMcpConfig()
    // When a message is repeated, `prepare` runs again, and a model that `shallRepeat` has just
    // blocked is passed over here.
    const model = this.#usableModel(chosen)
    if (model !== chosen) log(`model "${chosen}" unavailable — using ${model}`)
    // The tool and the instructions hang on the same finding, so the model is not told of a tool
    // that it may not call.
    const hasDesktopController = findClaudeBinary(programs, homeFolder) !== null
    const tools = [...GEMINI_CLI_ALLOWED_TOOLS, ...(hasDesktopController ? ['control_computer'] : [])]
    const question = memoryInput ?? prompt.text
    const translator = inParagraphs(new GeminiTranslator())
    // Belongs to this one run, like the translator: a repeated message gets both afresh from its
    // own `prepare`.
    let isModelMissing = false
    return {
      args: [
        ...GEMINI_ARGUMENTS,
        ...(id ? ['--resume', id] : []),
        ...['--model', model],
        ...TARVIO_GEMINI_ALLOWED_MCP_SERVER_NAMES.map((name) => `--allowed-mcp-server-names=${name}`),
        ...tools.map((tool) => `--allowed-tools=${tool}`),
        ...[tmpdir(), ...foldersOf(files, homeFolder)].flatMap((folder) => ['--include-directories', folder]),
      ],
      environment: { ...GEMINI_ENVIRONMENT, TARVIO_CHAT_TAB_ID: tabId },
      input: withoutFileReferences(
        'gemini',
        withSilentContext({
          ...prompt,
          systemInstructions: geminiInstructions({ tools, hasDesktopController, platform }),
          conversation: id ? news : digest,
          recalledMemories: prompt.text.length < MIN_RECALLING_LENGTH ? '' : notes.recall(question, NOTES_RECALLED),
        }),
      ),
      translator,
      onErrorLine: (line) => {
        // Once set, it stays set through all later error lines. Only `shallRepeat` can take it
        // back.
        isModelMissing ||= MODEL_NOT_FOUND.test(line)
      },
      shallRepeat: () => {
        // Google says the same of a mail that a tool did not find. What has begun must not be done or said twice.
        isModelMissing &&= !translator.hasCalledTool && translator.blocks.length === 0
        // Blocked before the next line asks what is left, or this very model would count as one
        // still to try.
        if (isModelMissing) this.#blockedModels.add(model)
        const repeats = isModelMissing && this.#isAnyModelLeft()
        if (repeats) log(`model ${model} returned 404 — retrying with next fallback`)
        return repeats
      },
      judge({ exitCode, errorText }, exchange): MessageEnd {
        const { sessionId, errors } = translator
        // An error that the translator has gathered makes a failure even of exit code 0.
        if (exitCode !== 0 || errors.length) {
          // The last error told in the output goes first, then the error text without its notices.
          // `||` lets an empty text fall through to the exit code.
          const failure =
            errors.at(-1) ?? (withoutNotices(errorText) || `Gemini CLI exited with code ${exitCode ?? 'unknown'}`)
          const message = isModelMissing ? NO_MODEL_LEFT : humanizeCliError(failure, 'Gemini').message
          return { type: 'error', message, isError: true, ...(sessionId && { sessionId }) }
        }
        // Narrows the answer to its final part, which is also what `Exchange.finish` then notes.
        // Without a final part, the whole text gathered so far stays.
        exchange.answer = answerFrom(translator.blocks, translator.hasCalledTool).finalAnswer || exchange.answer
        const { inputTokens, outputTokens, cachedInputTokens } = translator.usage
        // The fields below replace the zero cost and empty usage of `completed`, so they must
        // follow it. With 3 tokens in, 2 out and none cached, the total is 5.
        return {
          ...completed(exchange.answer, sessionId),
          costUsd: translator.costUsd ?? 0,
          usage: {
            input_tokens: inputTokens,
            output_tokens: outputTokens,
            cache_read_input_tokens: cachedInputTokens,
            total_tokens: inputTokens + outputTokens + cachedInputTokens,
          },
        }
      },
    }
  }

  /**
   * The chosen model goes first, then the fallbacks in their order. One that is not in the
   * supported list is passed over even if it was never refused. When none is usable, the default
   * is tried all the same.
   */
  #usableModel(chosen: string): string {
    const candidates = [chosen, ...GEMINI_CLI_FALLBACK_MODELS]
    const isUsable = (model: string) => GEMINI_CLI_SUPPORTED_MODELS.includes(model) && !this.#blockedModels.has(model)
    return candidates.find(isUsable) ?? GEMINI_CLI_DEFAULT_MODEL
  }

  #isAnyModelLeft(): boolean {
    return GEMINI_CLI_FALLBACK_MODELS.some((model) => !this.#blockedModels.has(model))
  }

  /** Gemini works without it, but then without Tarvio's tools. */
  #ensureMcpConfig() {
    const { accounts, cliMcpConfig, log } = this.#dependencies
    if (this.#isMcpConfigWritten) return
    try {
      log(`wrote Gemini MCP config to ${cliMcpConfig.writeGeminiMcpConfig(accounts.getAccountUserDataRoot())}`)
      // Set after the write has succeeded, so a failed one is tried again with the next message.
      this.#isMcpConfigWritten = true
    } catch (error) {
      log(`failed to write Gemini MCP config: ${errorMessage(error)}`)
    }
  }
}
