import { copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import type { AccountProfiles } from '../../app/accounts/account-profiles.ts'
import { humanizeCliError } from '../cli-errors.ts'
import type { CodexKey } from '../codex-key.ts'
import { type CliMcpConfig, MAIN_CHAT_MCP_IDENTITY } from '../mcp-config.ts'
import { withoutNotices } from '../output/cli-notices.ts'
import { CodexTranslator } from '../output/codex-translator.ts'
import { inParagraphs } from '../output/in-paragraphs.ts'
import { codexInstructions } from '../prompts/codex-instructions.ts'
import type { SentPrompt } from '../prompts/sent-prompt.ts'
import { withSilentContext } from '../prompts/silent-context.ts'
import type { ExchangeNotes } from './exchange-notes.ts'
import type { Conversation, MessageProgram, PreparedMessage } from './message-program.ts'
import { completed } from './message-run.ts'
import type { CliSendOptions } from './send-options.ts'

const NOTES_RECALLED = 4
const MAX_RESULT_LENGTH = 500

type Dependencies = {
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot'>
  cliMcpConfig: CliMcpConfig
  notes: ExchangeNotes
  codexKey: CodexKey
  getConnectedServices: () => string
  platform: NodeJS.Platform
}

export class CodexProgram implements MessageProgram {
  readonly name = 'codex'
  readonly title = 'Codex'
  readonly bindsModel = true
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  canSignIn(): boolean {
    return this.#dependencies.codexKey.canSignIn()
  }

  async prepare(
    { tabId, id, model, digest, news }: Conversation,
    prompt: SentPrompt,
    { memoryInput, images = [] }: CliSendOptions,
  ): Promise<PreparedMessage> {
    const { accounts, cliMcpConfig, codexKey, notes, getConnectedServices, platform } = this.#dependencies
    const pictures = new Pictures(images.filter(Boolean))
    const connectedServices = getConnectedServices()
    const identity = { ...MAIN_CHAT_MCP_IDENTITY, chatTabId: tabId }
    const translator = inParagraphs(new CodexTranslator({ forTab: true, longestResult: MAX_RESULT_LENGTH }))
    return {
      args: [
        ...['exec', '--json', '--dangerously-bypass-approvals-and-sandbox'],
        ...(model ? ['-c', `model=${JSON.stringify(model)}`] : []),
        ...cliMcpConfig.buildCodexMcpArguments(accounts.getAccountUserDataRoot(), identity),
        ...(id ? ['resume', id] : []),
        ...pictures.args,
        '-',
      ],
      environment: codexKey.environment(),
      input: withSilentContext({
        ...prompt,
        systemInstructions: codexInstructions(platform),
        conversation: id ? news : digest,
        connectedServices: connectedServices === 'none' ? '' : connectedServices,
        recalledMemories: notes.recall(memoryInput ?? prompt.text, NOTES_RECALLED),
      }),
      translator,
      judge({ exitCode, errorText }, { answer }) {
        if (exitCode === 0 && translator.errors.length === 0) return completed(answer, translator.sessionId)
        const { message } = humanizeCliError(translator.errors.at(-1) ?? withoutNotices(errorText), 'Codex')
        return { type: 'error', message: message || `Codex exited with code ${exitCode ?? 'unknown'}`, isError: true }
      },
      cleanUp: () => pictures.removeCopies(),
    }
  }
}

/** Codex takes a comma in a path for the end of the path, so such a picture is copied. */
class Pictures {
  readonly args: string[]
  #folder: string | undefined

  constructor(paths: string[]) {
    const args = paths.flatMap((path, at) => ['--image', path.includes(',') ? this.#copy(path, at) : path])
    this.args = args.length ? [...args, '--'] : [] // or the message's own sign would count as one more
  }

  removeCopies(): void {
    if (this.#folder) rmSync(this.#folder, { recursive: true, force: true })
  }

  #copy(path: string, at: number): string {
    this.#folder ??= mkdtempSync(join(tmpdir(), 'tarvio-pictures-'))
    const copy = join(this.#folder, `${at}${extname(path).replaceAll(',', '')}`)
    copyFileSync(path, copy)
    return copy
  }
}
