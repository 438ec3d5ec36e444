/** What the services that draw say when they can't, and the shapes that they know. */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { Wording } from './media-request.ts'

/**
 * Gives the image calls their words for failure and their test for a refused prompt, and turns a
 * pixel size into an aspect ratio. Each Wording goes along with one call; its policy test gets the
 * parsed body and the reason found in it. The ratios are near ones, not exact: 1024 by 1536 goes
 * to 3:4.
 */
export const SIZE_TO_ASPECT_RATIO: Record<string, string> = {
  '1024x1024': '1:1',
  '1024x1536': '3:4',
  '1536x1024': '4:3',
  '1024x1792': '9:16',
  '1792x1024': '16:9',
}

/**
 * A size outside the table draws a square: '1792x1024' gives '16:9', '512x512' gives '1:1'.
 * Object.hasOwn keeps inherited names such as 'constructor' from counting as sizes.
 */
export function aspectRatioOf(size: string): string {
  return Object.hasOwn(SIZE_TO_ASPECT_RATIO, size) ? SIZE_TO_ASPECT_RATIO[size]! : '1:1'
}

/**
 * The code in the body decides first; a service without one is still recognised by its sentence.
 */
export function openAiPolicy(body: Record<string, unknown>, reason: string): boolean {
  const isMarked = isRecord(body.error) && body.error.code === 'content_policy_violation'
  return isMarked || /content[ _]policy/i.test(reason)
}

/**
 * The word "safety" counts in the status only, not in the reason.
 */
export function googlePolicy(body: Record<string, unknown>, reason: string): boolean {
  const status = isRecord(body.error) ? body.error.status : undefined
  return (isText(status) && /safety|policy|harm/i.test(status)) || /policy|harm/i.test(reason)
}

export function replicatePolicy(_body: unknown, reason: string): boolean {
  return /safety|nsfw|policy/i.test(reason)
}

export const openAiGeneration = (baseUrl: string): Wording => ({
  unreachable: `Could not reach ${baseUrl}`,
  rejected: 'API key was rejected by the image endpoint.',
  limited: 'Rate-limited by the image endpoint. Try again in a moment.',
  failed: (status) => `Image generation failed (${status}).`,
  notJson: 'Image endpoint returned non-JSON',
  isPolicy: openAiPolicy,
})

/**
 * The spread has to come first, so that the two entries after it replace those of generation.
 */
export const openAiEdit = (address: string): Wording => ({
  ...openAiGeneration(address),
  limited: 'Rate-limited by the image endpoint.',
  failed: (status) => `Image call failed (${status}).`,
})

export const imagen = (baseUrl: string): Wording => ({
  unreachable: `Could not reach ${baseUrl}`,
  rejected: 'Google API key was rejected.',
  limited: 'Rate-limited by Google.',
  failed: (status) => `Imagen call failed (${status}).`,
  notJson: 'Imagen endpoint returned non-JSON',
  isPolicy: googlePolicy,
})

export const GEMINI_IMAGE: Wording = {
  unreachable: 'Could not reach Google image-edit',
  rejected: 'Google API key was rejected.',
  limited: 'Rate-limited by Google.',
  failed: (status) => `Google image-edit failed (${status}).`,
  notJson: 'Google image-edit returned non-JSON',
  isPolicy: googlePolicy,
}

export const REPLICATE: Wording = {
  unreachable: 'Could not reach Replicate',
  rejected: 'Replicate API key was rejected.',
  limited: 'Rate-limited by Replicate.',
  failed: (status) => `Replicate kickoff failed (${status}).`,
  notJson: 'Replicate returned non-JSON',
  // An empty detail, or one that is no text, gives way to the title: detail '' with title
  // 'Invalid' gives 'Invalid'.
  findReason: ({ detail, title }) => [detail, title].find((text): text is string => isText(text) && text !== ''),
  isPolicy: replicatePolicy,
}
