/** Replicate works on an order for a while, and is asked for it again and again. */
import type { MediaAttachment } from '../../window-bridge/media.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { outsideAddress } from '../outside-address.ts'
import { aspectRatioOf, REPLICATE, replicatePolicy } from './image-texts.ts'
import { toMediaFiles } from './media-answers.ts'
import { IMAGE_GENERATION_COSTS } from './media-models.ts'
import type { MediaOrder } from './media-providers.ts'
import { type CallFailure, modelPath, SHORT_TIMEOUT_MS } from './media-request.ts'
import type { MediaFiles } from './media-result.ts'
import type { MediaWork } from './media-work.ts'
import { polls } from './polls.ts'

/**
 * The delays are 2,000, 2,800, 3,920, 5,488 and 7,683 ms, then 8,000 each time. The limit is also
 * written out as "4 minutes" in the last message of waitForEnd, so change both together.
 */
const PACE = { firstDelayMs: 2_000, maxDelayMs: 8_000, growth: 1.4, timeoutMs: 240_000 }
const FINAL = ['succeeded', 'failed', 'canceled']

type Order = { prompt: string; count: number; size: string }

export async function generateWithReplicate(
  { prompt, count, size }: Order,
  selection: MediaOrder,
  work: MediaWork,
): Promise<MediaFiles | CallFailure> {
  // The number of pictures goes out under two names, as models on Replicate define their own
  // inputs.
  const input = {
    prompt,
    aspect_ratio: aspectRatioOf(size),
    output_format: 'png',
    num_outputs: count,
    num_images: count,
  }
  // Prefer asks Replicate to hold the answer back for up to 30 seconds. A quick picture may be
  // ready in the first answer, which waitForEnd checks before it polls.
  const request = {
    path: `/models/${modelPath(selection.model)}/predictions`,
    body: { input },
    headers: { Prefer: 'wait=30' },
  }
  const started = await work.calls.ask(selection, request, REPLICATE)
  if ('error' in started) return started
  // Without an id there may be nothing to ask for later; an empty one counts as missing.
  if (!isText(started.body.id) || !started.body.id)
    return { error: 'Replicate returned no prediction id.', code: 'other' }

  const ended = await waitForEnd(started.body, selection, work)
  if ('error' in ended) return ended
  const { status, error, output } = ended.prediction
  if (status !== 'succeeded') {
    const reason = isText(error) && error ? error : `Replicate prediction ${status}.`
    return { error: reason, code: replicatePolicy(null, reason) ? 'content_policy' : 'other' }
  }
  // Some models give one address, others a list. Whatever isn't text is dropped.
  const addresses = (Array.isArray(output) ? output : [output]).filter(isText)
  if (addresses.length === 0) return { error: 'Replicate succeeded but no output URLs.', code: 'other' }
  const { userDataRoot } = selection
  const attachments: MediaAttachment[] = []
  // A picture that can't be fetched is skipped and the rest keep their place: if the second of
  // three fails, the indexes are 0 and 2. Just the saved ones reach toMediaFiles.
  for (const [index, address] of addresses.entries()) {
    const bytes = await work.calls.download(outsideAddress(address))
    if (!bytes) continue
    const png = { type: 'image', mimeType: 'image/png', extension: 'png' } as const
    attachments.push(await work.files.writeMediaFile({ userDataRoot, ...png, bytes, request: prompt, index }))
  }
  if (attachments.length === 0) {
    return { error: 'Replicate returned URLs but bytes could not be fetched.', code: 'other' }
  }
  return toMediaFiles(attachments, selection, IMAGE_GENERATION_COSTS)
}

async function waitForEnd(
  first: Record<string, unknown>,
  selection: MediaOrder,
  { calls, clock }: MediaWork,
): Promise<{ prediction: Record<string, unknown> } | CallFailure> {
  // The prediction's own address is preferred. It is complete, so it becomes the base and the path
  // stays empty; otherwise the path is built from the id.
  const address = isRecord(first.urls) && isText(first.urls.get) ? outsideAddress(first.urls.get) : null
  const provider = address ? { ...selection, baseUrl: address } : selection
  const path = address ? '' : `/predictions/${modelPath(`${first.id}`)}`
  const wording = { ...REPLICATE, unreachable: 'Could not poll Replicate' }
  // A missing status becomes the text "undefined", which is not final, so the waiting goes on.
  const isFinal = ({ status }: Record<string, unknown>) => FINAL.includes(`${status}`)
  if (isFinal(first)) return { prediction: first }
  let unreachable: CallFailure | null = null
  for await (const _ of polls(clock, PACE)) {
    const answer = await calls.ask(provider, { path, timeoutMs: SHORT_TIMEOUT_MS }, wording)
    // The picture is being paid for: a moment without a network does not end the waiting.
    unreachable = 'error' in answer && answer.code === 'network' ? answer : null
    if (!('error' in answer) && isFinal(answer.body)) return { prediction: answer.body }
  }
  // Only the last poll counts: a network failure is told if the time ran out on one, while any
  // other answer has cleared it and leads to the message about the time.
  return unreachable ?? { error: 'Replicate did not finish within 4 minutes.', code: 'other' }
}
