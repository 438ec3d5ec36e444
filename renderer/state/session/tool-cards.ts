/** The messages that show what tools do. Calls are told apart by their place in the model's answer, or by their id. */
import type { AssistantContentBlock, EventOfType, ToolAttachment } from '../../../window-bridge/chat.ts'
import type { MediaType } from '../../../window-bridge/media.ts'
import { type PublicTextRules, sanitizePublicAssistantText } from '../../../window-bridge/public-text.ts'
import type { TabMessage, ToolMedia } from '../session-tab.ts'
import { newMessage } from './changes.ts'
import { finished } from './run-state.ts'

export function newToolCard(
  toolName: string,
  toolStatus: NonNullable<TabMessage['toolStatus']>,
  fields: Partial<TabMessage> = {},
): TabMessage {
  return newMessage('tool', '', { toolName, toolStatus, ...fields })
}

/** Some backends do not say which call has ended; then it is the newest one. */
export function completeToolCard(
  messages: TabMessage[],
  { index, result = '', hasFailed, attachments = [] }: EventOfType<'tool_call_complete'>,
  rules: PublicTextRules,
): TabMessage[] {
  const isRunning = ({ toolStatus }: TabMessage) => toolStatus === 'running'
  const at = lastInRun(messages, (card) => isRunning(card) && card.toolCall?.index === index)
  const cardAt = at < 0 ? lastInRun(messages, isRunning) : at
  const card = messages[cardAt]
  if (!card) return messages
  const media = toolMedia(card.id, attachments)
  // What a command has printed is shown as it is.
  const isPrinted = card.toolName === 'Bash' || card.toolName === 'shell'
  const shown = result && (isPrinted && !rules.refuses ? result.trimEnd() : publicResult(result, rules))
  const isFailure = hasFailed && !isPrinted
  return messages.with(cardAt, {
    ...finished(card),
    content: isFailure ? JSON.stringify({ success: false, error: shown || 'This failed.' }) : shown || card.content,
    ...(media.length && { attachments: [...(card.attachments ?? []), ...media] }),
  })
}

/** Results in JSON are data for the result cards, which a missing sentence would break. */
export function publicResult(result: string, rules: PublicTextRules): string {
  return !rules.refuses && /^\s*[[{]/.test(result) ? result : sanitizePublicAssistantText(result, rules)
}

const MIME_TYPES: Record<MediaType, string> = { image: 'image/png', audio: 'audio/mpeg', video: 'video/mp4' }

function toolMedia(cardId: string, attachments: ToolAttachment[]): ToolMedia[] {
  return attachments
    .filter(({ type, dataUrl, path }) => Object.hasOwn(MIME_TYPES, type) && (dataUrl || path))
    .map(({ type, name, path = '', mimeType, dataUrl }, index) => ({
      id: `${cardId}-att-${index}`,
      type,
      name,
      path,
      mimeType: mimeType || MIME_TYPES[type],
      dataUrl,
    }))
}

/**
 * A finished round tells the arguments of its calls. Backends that did not announce a call get its card now, as one that
 * has ended.
 */
export function withToolInputs(messages: TabMessage[], blocks: AssistantContentBlock[]): TabMessage[] {
  let shown = messages
  for (const block of blocks) {
    if (block.type !== 'tool_use' || !block.name) continue
    const { id, name, input } = block
    const announced = lastInRun(shown, ({ toolCall }) => toolCall?.id === id)
    const at = announced < 0 ? lastInRun(shown, (card) => isBareCard(card, name)) : announced
    const card = shown[at] ?? newToolCard(name, 'completed', { toolCall: { id } })
    shown = shown.toSpliced(at < 0 ? shown.length : at, 1, { ...card, toolInput: input })
  }
  return shown
}

const isBareCard = ({ toolName, content, toolInput }: TabMessage, name: string) =>
  toolName === name && !content && !toolInput

/** Looks back as far as the prompt of the run. */
function lastInRun(messages: TabMessage[], fits: (message: TabMessage) => boolean): number {
  const at = messages.findLastIndex((message) => message.role === 'user' || (message.role === 'tool' && fits(message)))
  return messages[at]?.role === 'tool' ? at : -1
}
