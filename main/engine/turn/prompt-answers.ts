/** Takes a prompt into the conversation, as far as the model can make use of it, and has it answered. */
import { setTimeout as delay } from 'node:timers/promises'
import type { ChatDocumentAttachment, ChatImageAttachment } from '../../../window-bridge/chat.ts'
import { retoldConversation } from '../../../window-bridge/context-prefixes.ts'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import type { MainChatMessage } from '../main-chat-session.ts'
import { buildDocumentBlocks, describeDroppedAttachments, type ImageBlocks, sendablePicture } from './attachments.ts'
import type { CompletionLoop, LoopResult, LoopTurn } from './completion-loop.ts'
import type { Prompt } from './prompt.ts'
import { isVersionOf } from './shown-messages.ts'

const MAX_WAIT_FOR_APPS_MS = 2_000

type Dependencies = { images: ImageBlocks; loop: CompletionLoop; now: () => number; log: (message: string) => void }

export class PromptAnswers {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** `onStored` is called once the prompt stands in the conversation. */
  async answer(turn: LoopTurn, prompt: Prompt, onStored: () => void): Promise<LoopResult> {
    const { session, activeModel, emitEvent, signal } = turn
    const { loop, now, log } = this.#dependencies
    if (session.model && session.model !== activeModel) {
      log(
        `[vision-route] selected model "${session.model}" lacks vision; routing this image-bearing turn through "${activeModel}"`,
      )
      const notice = `[↳ Routing through Gemma 4 because ${session.model} can't see images. Your selection is preserved for text-only turns.]`
      emitEvent({ type: 'text_chunk', text: `\n${notice}\n` })
    }

    const pictures = prompt.images?.length ? await Promise.all(prompt.images.map(sendablePicture)) : []
    const { images, documents, dropped } = this.#checkAttachments(activeModel, pictures, prompt.documents)
    const note = describeDroppedAttachments(dropped)
    // The blank line keeps the answer from going on in the last line of the list.
    if (note) for (const text of [`\n${note}\n`, '\n']) emitEvent({ type: 'text_chunk', text })
    session.messages.push({
      role: 'user',
      content: [withEarlierContext(prompt, session.messages), note].filter(Boolean).join('\n\n'),
      timestamp: now(),
      ...(prompt.place && { place: prompt.place }),
      ...(images.length > 0 && { imageAttachments: images }),
      ...(documents.length > 0 && { documentAttachments: documents }),
    })
    turn.save()
    await refreshConnectedApps(prompt, signal) // only now: who stops here goes on from this prompt
    session.connectedConnectors = this.#listConnectedApps(prompt) ?? session.connectedConnectors
    onStored()
    return loop.runCompletionLoop(turn)
  }

  /** Undefined when nobody knows; the turn goes on with the apps that were connected before. */
  #listConnectedApps({ getConnectedApps }: Prompt) {
    try {
      return getConnectedApps?.()
    } catch (error) {
      this.#dependencies.log(`[connectors] not read for this turn: ${errorMessage(error)}`)
      return undefined
    }
  }

  #checkAttachments(activeModel: string, given: ChatImageAttachment[], documents: ChatDocumentAttachment[] = []) {
    const images = this.#dependencies.images.buildImageBlocks(given, activeModel)
    const texts = buildDocumentBlocks(documents)
    const reasons = images.dropped.map(({ name, reason }) => `${name}:${reason}`).join('|')
    this.#dependencies.log(
      `[attachments] sendMessage received ${given.length} image(s) for model=${activeModel}` +
        (given.length > 0 ? `; encoded=${images.kept.length} dropped=${images.dropped.length}` : '') +
        (reasons && ` reasons=${reasons}`),
    )
    return { images: images.kept, documents: texts.kept, dropped: [...images.dropped, ...texts.dropped] }
  }
}

/**
 * A reopened conversation is retold in front of the first new prompt alone. When that one is edited or sent again, the model
 * would know nothing of the conversation any more.
 */
function withEarlierContext({ text, place }: Prompt, messages: readonly MainChatMessage[]): string {
  const replaced = place && messages.findLast((message) => message.place && isVersionOf(message.place, place))
  return replaced?.content && !retoldConversation(text) ? retoldConversation(replaced.content) + text : text
}

/** A stop ends the wait; a failure does not end the turn. */
async function refreshConnectedApps(prompt: Prompt, signal: AbortSignal): Promise<void> {
  if (!prompt.refreshConnectedApps) return
  const refreshed = settle(Promise.resolve().then(prompt.refreshConnectedApps))
  await Promise.race([refreshed, settle(delay(MAX_WAIT_FOR_APPS_MS, undefined, { signal, ref: false }))])
}
