/** What Codex and Gemini have each of their own. Both run once for each message and keep the conversation themselves. */
import type { EventOfType } from '../../../window-bridge/chat.ts'
import type { CliRunTranslator } from '../output/cli-line.ts'
import type { CliEnd } from '../processes/cli-process.ts'
import type { SentPrompt } from '../prompts/sent-prompt.ts'
import type { Exchange } from './exchange.ts'
import type { CliSendOptions } from './send-options.ts'

export type Conversation = {
  tabId: string
  /** By which the program knows it; null for a new one. */
  id: string | null
  folder: string
  /** The program's own choice when absent. */
  model?: string
  /** What was said in the tab. */
  digest: string
  /** What of it the program does not know yet, where it goes on with a conversation. */
  news: string
}

export type MessageEnd = EventOfType<'task_complete' | 'error'>

export type PreparedMessage = {
  args: string[]
  /** Beyond that of the app; `undefined` takes a variable away. */
  environment: NodeJS.ProcessEnv
  /** Stands on the program's standard input. */
  input: string
  translator: CliRunTranslator
  onErrorLine?(line: string): void
  /** Whether the program will do better when it gets the message once more. */
  shallRepeat?(): boolean
  /** How a run went that came to an end of its own. */
  judge(end: CliEnd, exchange: Exchange): MessageEnd
  /** Called at the end, whatever it was. */
  cleanUp?(): void
}

export interface MessageProgram {
  /** As `LocalPrograms` knows it. */
  readonly name: string
  /** As the user knows it. */
  readonly title: string
  /** Whether a conversation is given up when another model is chosen. */
  readonly bindsModel: boolean
  canSignIn(): boolean
  prepare(conversation: Conversation, prompt: SentPrompt, options: CliSendOptions): Promise<PreparedMessage>
  leaveAccount?(): void
  notifyConnectorStateChanged?(): void
}
