/** Chat tabs that a coding CLI of this computer serves: which one it is, and how its session is started and sent to. */
import type { AssistantMode } from '../../../window-bridge/chat.ts'
import { isY4Model, runsInOllama } from '../../../window-bridge/models/model-ids.ts'
import { resolveY4Model } from '../../../window-bridge/models/y4-routing.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { SessionState } from '../session-store-types.ts'
import { type SessionTab, type TabMessage, versionId } from '../session-tab.ts'

/** `ollama` is Claude Code over a model of Ollama. */
export type CliRoute = 'ollama' | 'claude' | 'codex' | 'gemini'

/** Undefined for the modes that the main chat engine serves. */
export function cliRouteOf({ chatMode, preferredModel }: Pick<SessionState, 'chatMode' | 'preferredModel'>) {
  if (chatMode === 'code') return runsInOllama(preferredModel) ? 'ollama' : 'claude'
  return chatMode === 'codex' || chatMode === 'gemini' ? chatMode : undefined
}

/** Whether the latest prompt of the tab went to a coding CLI. */
export function isServedByCli({ askedChatMode: chatMode = 'chat' }: Pick<SessionTab, 'askedChatMode'>): boolean {
  return cliRouteOf({ chatMode, preferredModel: null }) !== undefined
}

type CliModels = Pick<
  SessionState,
  'preferredModel' | 'claudeCodeModel' | 'claudeCodePermissions' | 'codexModel' | 'geminiModel' | 'geminiPermissions'
>

export type CliSession = {
  tab: Pick<SessionTab, 'id' | 'planMode' | 'messages'>
  folder: string
  /** What was said before; empty when nothing was. */
  digest: string
  models: CliModels
  /** The user's message that follows, if any. */
  asked?: TabMessage
}

/** Answers what is amiss, or undefined. A live session of the tab stays in use. */
export async function startCli(
  tarvio: TarvioBridge,
  route: CliRoute,
  { tab, folder, digest, models, asked }: CliSession,
): Promise<string | undefined> {
  const permissionMode = tab.planMode === 'plan' ? 'plan' : models.claudeCodePermissions
  const earlier = tab.messages.filter(({ role }) => role === 'user')
  const prompts = [...earlier.map(versionId), asked ? versionId(asked) : '']
  const starts = {
    ollama: () =>
      tarvio.ollamaCodeStart(tab.id, folder, digest, 'bypassPermissions', models.preferredModel ?? undefined, prompts),
    claude: () => tarvio.claudeCodeStart(tab.id, folder, digest, models.claudeCodeModel, permissionMode, prompts),
    codex: () => tarvio.codexStart(tab.id, digest, folder, models.codexModel, prompts),
    gemini: () => tarvio.geminiStart(tab.id, models.geminiModel, digest, folder, prompts),
  }
  const reply = await starts[route]()
  return reply && 'error' in reply ? reply.error : undefined
}

/** Why a CLI did not take a prompt. A refusal for a reason of its own names the program, not the reason. */
export type CliProblem = { error: string } | { refusedBy: CliRoute; reason?: 'busy' | 'not_installed' | 'no_auth' }

type CliPrompt = {
  text: string
  /** What the user wrote of it. */
  typed: string
  imagePaths?: string[]
  /** Paths of all that goes with it. */
  files?: string[]
}

/** Starts the tab's session, tells so, and sends it a prompt. */
export async function promptCli(
  tarvio: TarvioBridge,
  route: CliRoute,
  session: CliSession,
  { text, typed, imagePaths = [], files = [] }: CliPrompt,
  hasStarted = () => {},
): Promise<CliProblem | undefined> {
  const { tab, models } = session
  const { preferredModel } = models
  const model = preferredModel && isY4Model(preferredModel) ? resolveY4Model(typed) : preferredModel
  const sends = {
    ollama: () => tarvio.ollamaCodeSend(text, tab.id),
    claude: () => tarvio.claudeCodeSend(text, tab.id),
    codex: () => tarvio.codexSend(text, tab.id, ...(imagePaths.length ? [{ images: imagePaths }] : [])),
    gemini: () => tarvio.geminiSend(text, tab.id, { permissionMode: models.geminiPermissions, files }),
  }
  try {
    const start = startCli(tarvio, route, { ...session, models: { ...models, preferredModel: model } })
    const error = await start.finally(hasStarted)
    if (error) return { error }
    const reply = await sends[route]()
    if (reply === true) return undefined
    return { refusedBy: route, ...(reply && { reason: reply.reason }) }
  } catch (error) {
    return { error: errorMessage(error) }
  }
}

const MODE_INSTRUCTIONS: Record<AssistantMode, string> = {
  chat: 'Mode: Chat. Answer directly, as in a conversation. Use code, terminal and file-system tools only when the user asks for them or when they clearly improve the answer.',
  agent:
    'Mode: Agent. Act as a hands-on desktop agent: plan briefly, use the available tools to do the task, and report what changed.',
  code: 'Mode: Code. This is a working session on code. Inspect and edit files in the selected folder or on the device for implementation, debugging, architecture, repository or terminal work, and answer in more depth than in casual chat. Answer ordinary conversation normally, without forcing code work.',
}

/** The session managers of the CLIs know this block by its form. */
export function applyCliModeInstruction(prompt: string, mode: AssistantMode): string {
  return `<tarvio_mode_instructions>\n${MODE_INSTRUCTIONS[mode]}\n</tarvio_mode_instructions>\n\n${prompt}`
}
