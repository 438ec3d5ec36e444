import { CLAUDE_MODELS, CODEX_CLI_MODELS, GEMINI_CLI_MODELS } from '../../state/model-catalog.ts'

/** The coding CLIs of this computer that can answer a chat. The first that is ready does so by default. */
export const CODING_CLIS = [
  {
    chatMode: 'code',
    account: 'claude',
    name: 'Claude',
    chosenIn: 'claudeCodeModel',
    models: CLAUDE_MODELS,
    /** Stands for a chosen model that the list does not have. */
    otherModel: 'Sonnet 4.6',
  },
  {
    chatMode: 'codex',
    account: 'codex',
    name: 'ChatGPT',
    chosenIn: 'codexModel',
    models: CODEX_CLI_MODELS,
    otherModel: 'GPT-5.4',
  },
  {
    chatMode: 'gemini',
    account: 'gemini',
    name: 'Gemini',
    chosenIn: 'geminiModel',
    models: GEMINI_CLI_MODELS,
    otherModel: 'Flash',
  },
] as const

export type CodingCli = (typeof CODING_CLIS)[number]

/** Undefined for the modes in which a chat model answers. */
export function cliOfMode(chatMode: string): CodingCli | undefined {
  return CODING_CLIS.find((cli) => cli.chatMode === chatMode)
}
