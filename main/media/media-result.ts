/** What the media services answer. `error` is a sentence for the user. */
import type { MediaAttachment } from '../../window-bridge/media.ts'

export type MediaErrorCode =
  'no_provider' | 'bad_input' | 'network' | 'auth' | 'rate_limited' | 'content_policy' | 'timeout' | 'other'

/**
 * `status` is there only when the service answered: `badInput` and failures of the network leave
 * it out.
 */
export type MediaFailure = { error: string; code: MediaErrorCode; status?: number }

/** `costUsd` is estimated from the service's prices. */
type Made = { model: string; providerId: string; costUsd: number }
export type MediaFiles = Made & { attachments: MediaAttachment[] }
export type Speech = Made & { attachment: MediaAttachment; characters: number }
export type Transcript = Made & { text: string; durationSec?: number; language?: string }
export type Embeddings = Made & { embeddings: number[][]; dimensions: number; count: number; promptTokens: number }
/**
 * Has no cost, so media-tools.ts books it with 0.
 */
export type Moderation = Omit<Made, 'costUsd'> & {
  flagged: boolean
  categories: { category: string; flagged: boolean; score: number }[]
}
export type Film = MediaFiles & { durationSec: number }

export type MediaResult<Success> = Success | MediaFailure

/**
 * Tests for the key, not its value: a successful result mustn't carry a property `error`, not even
 * an undefined one, or it counts as failed.
 */
export function isMediaFailure(result: object): result is MediaFailure {
  return 'error' in result
}

export function badInput(error: string): MediaFailure {
  return { error, code: 'bad_input' }
}
