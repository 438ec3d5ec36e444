/** A prompt between the user's Enter and the backend: what goes with it, and who gets it. */
import { withoutWaiting } from '../../../window-bridge/bridge-transport.ts'
import type { ChatImageAttachment, PromptAttachment, PromptPlace } from '../../../window-bridge/chat.ts'
import { retoldConversation } from '../../../window-bridge/context-prefixes.ts'
import type { BrowserTab } from '../../../window-bridge/prompt-context.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import { getModelContextWindow } from '../model-labels.ts'
import type { SessionState } from '../session-store-types.ts'
import { type SessionTab, sentFiles, type TabMessage, versionId } from '../session-tab.ts'
import { answerOf } from './bridge-answer.ts'
import { changeTab, findTab, type SessionAccess } from './changes.ts'
import { applyCliModeInstruction, type CliProblem, cliRouteOf, promptCli } from './cli-routes.ts'
import { buildContextRecoveryPreamble, buildConversationContextDigest } from './conversation-digest.ts'
import { packAttachments } from './prompt-attachments.ts'
import { fitContexts, listBrowserTabs, packBrowserTabs, packWindows } from './prompt-contexts.ts'
import { failRequest } from './run-state.ts'

export type OutgoingPrompt = {
  /** What was chosen when the user sent the prompt. A change since then is for the next one. */
  chosen: SessionState
  /** The tab as it was before the prompt. */
  before: SessionTab
  requestId: string
  folder: string
  /** The user's message in the tab. */
  message: TabMessage
}

/** `text` is all that the model shall read. */
export type PackedPrompt = {
  text: string
  images: ChatImageAttachment[]
  imagePaths: string[]
  documents: PromptAttachment[]
}

export async function packPrompt(tarvio: TarvioBridge, outgoing: OutgoingPrompt): Promise<PackedPrompt> {
  const { chosen, before, message } = outgoing
  const attachments = sentFiles(message)
  const { selectedWindowContexts, preferredModel } = chosen
  const reader = isForCli(chosen) ? 'cli' : 'model'
  const [files, windows, tabs] = await Promise.all([
    packAttachments(tarvio, attachments, reader),
    packWindows(tarvio, selectedWindowContexts),
    liveTabs(tarvio, chosen).then((live) => packBrowserTabs(tarvio, live)),
  ])
  const windowBlocks = windows.map(({ block }) => block)
  const contexts = fitContexts(tabs, windowBlocks, getModelContextWindow(preferredModel))
  const prompt = [...contexts, ...files.blocks, ...newsIn(before.messages), message.content].join('\n\n')
  const isUntold = before.needsContextRecovery && !cliRouteOf(chosen) // a coding CLI is told as its session starts
  const recovery = isUntold && buildContextRecoveryPreamble(before.messages)
  const screenshots = windows.flatMap(({ image }) => image ?? [])
  const areSeen = screenshots.length > 0 && (reader === 'cli' || (await seesPictures(tarvio, preferredModel)))
  return {
    text: recovery ? `${recovery}\n\n[Current message:]\n${prompt}` : prompt,
    images: [...files.images, ...(areSeen ? screenshots : [])],
    imagePaths: files.imagePaths,
    documents: files.documents,
  }
}

/** What agents have told since the last prompt. "Tell me more" may be about that. */
function newsIn(messages: readonly TabMessage[]): string[] {
  const since = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
  return since
    .filter(({ isNews }) => isNews)
    .map(({ content }) => `<may_refer_to>\n${withoutClosingTag('may_refer_to', content)}\n</may_refer_to>`)
}

/**
 * Makes the tab ready for a prompt. Where the main chat engine does not remember what the prompt follows, as after a return to
 * an earlier version in a reopened conversation, it would tell the model of another one: it forgets that and is told anew.
 */
export function prepareMemory(tarvio: TarvioBridge, chosen: SessionState, before: SessionTab): SessionTab {
  const { id, messages, rememberedPrompts, claudeSessionId } = before
  const previous = messages.findLast(({ role }) => role === 'user')
  const isRemembered = !rememberedPrompts || !previous || rememberedPrompts.includes(versionId(previous))
  if (isRemembered || !claudeSessionId || cliRouteOf(chosen)) return before
  withoutWaiting(tarvio.deleteSession(id))
  return { ...before, claudeSessionId: null, rememberedPrompts: [] }
}

/** False when the tab was closed, or the prompt stopped, while it was being put together. */
export function isStillWanted(
  access: SessionAccess,
  { before, message }: Pick<OutgoingPrompt, 'before' | 'message'>,
): boolean {
  const tab = findTab(access, before.id)
  const latestPrompt = tab?.messages.findLast(({ role }) => role === 'user')
  return tab?.status === 'connecting' && tab.activeRequestId === null && latestPrompt?.id === message.id
}

/** They stand for coding CLIs in the lists of models. */
const CLI_MODELS = ['claude-code', 'codex', 'gemini-cli']

function isForCli(chosen: SessionState): boolean {
  return cliRouteOf(chosen) !== undefined || CLI_MODELS.includes(chosen.preferredModel ?? '')
}

/** Of what answers by default, only the engine knows. It tells the model which pictures that one can't take. */
async function seesPictures(tarvio: TarvioBridge, model: string | null): Promise<boolean> {
  const support = model === null ? undefined : await answerOf(tarvio.checkAttachmentSupport(model))
  return support?.supportsVision ?? true
}

/** Tabs that were closed or have gone elsewhere drop out of the selection, but not because the browser doesn't tell. */
async function liveTabs(tarvio: TarvioBridge, chosen: SessionState): Promise<BrowserTab[]> {
  const { selectedTabContexts, pruneStaleTabs } = chosen
  const open = selectedTabContexts.length ? await listBrowserTabs(tarvio) : undefined
  if (!open) return selectedTabContexts
  pruneStaleTabs(open)
  return selectedTabContexts.filter(({ tabId, url }) => open.some((tab) => tab.tabId === tabId && tab.url === url))
}

/**
 * Answers what is amiss when a coding CLI did not take the prompt. How the run goes is told by its events; a failure to
 * reach the main chat engine fails the tab here.
 */
export async function deliverPrompt(
  access: SessionAccess,
  tarvio: TarvioBridge,
  { chosen, before, requestId, folder, message }: OutgoingPrompt,
  { text, images, imagePaths, documents }: PackedPrompt,
): Promise<CliProblem | undefined> {
  const { assistantMode, preferredModel } = chosen
  const { rememberedPrompts } = before
  const route = cliRouteOf(chosen)
  if (route) {
    const digest = buildConversationContextDigest(before.messages)
    const files = sentFiles(message).map(({ path }) => path)
    const prompt = { text: applyCliModeInstruction(text, assistantMode), typed: message.content, imagePaths, files }
    changeTab(access, before.id, ({ promptsOfClis = [] }) => ({
      isCliStarting: true,
      promptsOfClis: [...promptsOfClis, versionId(message)],
    }))
    const hasStarted = () => changeTab(access, before.id, () => ({ isCliStarting: false }))
    return promptCli(tarvio, route, { tab: before, folder, digest, models: chosen, asked: message }, prompt, hasStarted)
  }
  const place = placeOf(message, before)
  changeTab(access, before.id, ({ promptsOfClis = [] }) => ({
    needsContextRecovery: retoldConversation(text) !== '', // until the engine has taken it
    promptsOfClis: promptsOfClis.filter((id) => id !== place.id), // one that failed there is sent again here
    ...(rememberedPrompts && { rememberedPrompts: [...rememberedPrompts, place.id] }),
  }))
  const options = {
    prompt: text,
    projectPath: folder,
    sessionId: before.claudeSessionId ?? undefined,
    model: preferredModel ?? undefined,
    assistantMode,
    addDirs: before.additionalDirs.length ? before.additionalDirs : undefined,
    imageAttachments: images.length ? images : undefined,
    attachments: documents.length ? documents : undefined,
    place,
  }
  // Not awaited: it answers when the whole turn has ended.
  tarvio.prompt(before.id, requestId, options).catch((error) => {
    failRequest(access, before.id, requestId, `Error: ${errorMessage(error)}`)
  })
  return undefined
}

function placeOf(message: TabMessage, { messages, promptsOfClis = [] }: SessionTab): PromptPlace {
  const earlier = messages.filter(({ role }) => role === 'user').map(versionId)
  return { id: versionId(message), after: earlier.findLast((id) => !promptsOfClis.includes(id)) ?? null }
}

/** The main chat engine does not know what was said last then, also where the user has gone back to it. */
export function followsCli({ messages, promptsOfClis = [] }: SessionTab): boolean {
  const previous = messages.findLast(({ role }) => role === 'user')
  return previous !== undefined && promptsOfClis.includes(versionId(previous))
}
