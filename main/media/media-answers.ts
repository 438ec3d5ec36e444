/** Reads what several services answer in the same form. */
import type { MediaAttachment } from '../../window-bridge/media.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { DEFAULT_IMAGE_COST, priceOf } from './media-models.ts'
import type { MediaProviderSelection } from './media-providers.ts'
import { recordsIn } from './media-request.ts'
import type { MediaFiles } from './media-result.ts'

/** Of the first answer of a Gemini model. */
export function partsIn(body: Record<string, unknown>): Record<string, unknown>[] {
  const [candidate] = recordsIn(body.candidates)
  return isRecord(candidate?.content) ? recordsIn(candidate.content.parts) : []
}

export function inlineDataIn(body: Record<string, unknown>): { data: string; mimeType?: unknown }[] {
  return partsIn(body).flatMap(({ inlineData }) =>
    isRecord(inlineData) && isText(inlineData.data) && inlineData.data
      ? [{ data: inlineData.data, mimeType: inlineData.mimeType }]
      : [],
  )
}

/** Why a Gemini model has made nothing, as far as it says so. */
export function saidInstead(body: Record<string, unknown>): string {
  const words = [...partsIn(body).map(({ text }) => text), recordsIn(body.candidates)[0]?.finishMessage]
  return words.filter(isText).join(' ').trim()
}

export function toMediaFiles(
  attachments: MediaAttachment[],
  { model, providerId }: MediaProviderSelection,
  costs: Record<string, number>,
): MediaFiles {
  return { attachments, model, providerId, costUsd: priceOf(costs, model, DEFAULT_IMAGE_COST) * attachments.length }
}
