/** Short films from words. The service works on one for minutes, and it costs dollars: nothing here gives it up early. */
import type { MediaAttachment } from '../../window-bridge/media.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { outsideAddress } from '../outside-address.ts'
import { FilmOrders } from './film-orders.ts'
import { googlePolicy } from './image-texts.ts'
import { DEFAULT_VIDEO_COST, priceOf, VIDEO_COSTS } from './media-models.ts'
import type { MediaOrder } from './media-providers.ts'
import {
  type CallFailure,
  type MediaRequest,
  messageIn,
  modelPath,
  recordsIn,
  SHORT_TIMEOUT_MS,
  type Wording,
} from './media-request.ts'
import type { Film, MediaResult } from './media-result.ts'
import type { MediaWork } from './media-work.ts'
import { polls } from './polls.ts'

/**
 * Four minutes. This limits one wait, not the film: when it runs out, the order normally stays on
 * record for the next try.
 */
const DEFAULT_TIMEOUT_MS = 240_000
const PACE = { firstDelayMs: 5_000, maxDelayMs: 15_000, growth: 1.3 }
/**
 * The same number goes into the order and into the price, so the two agree when the caller names
 * no duration.
 */
const DEFAULT_DURATION_SEC = 8

/**
 * "Exactly" matters: `FilmOrders` finds an order by a hash of address, key, path and body. Another
 * duration or aspect ratio makes a new film that is paid for again.
 */
const KEPT = 'It is paid for all the same. Order it again with exactly the same prompt and settings to get it.'

const WORDING: Wording = {
  unreachable: 'Could not reach Veo',
  rejected: 'Google API key was rejected by Veo.',
  limited: 'Rate-limited by Veo.',
  failed: (status) => `Veo kickoff failed (${status}).`,
  notJson: 'Veo returned non-JSON',
  isPolicy: googlePolicy,
}
/**
 * Replaces the wording of failures that `#waitForEnd` can hand on. Other failed polls are passed
 * over there, and their text is not shown.
 */
const POLL: Wording = {
  ...WORDING,
  unreachable: 'Could not poll Veo operation',
  rejected: 'Google API key was rejected during poll.',
}

export type FilmRequest = {
  prompt: string
  model?: string | undefined
  durationSeconds?: number | undefined
  aspectRatio?: string | undefined
  pollTimeoutMs?: number | undefined
  /** Ends when nobody waits for the film any more. */
  signal?: AbortSignal
}

/**
 * Use one instance for the whole process. The set of awaited films lives in its `FilmOrders`, and
 * a second instance would not know that somebody already waits for a film.
 */
export class Films {
  readonly #work: MediaWork
  readonly #orders: FilmOrders

  constructor(work: MediaWork) {
    this.#work = work
    this.#orders = new FilmOrders(() => work.clock.now())
  }

  /**
   * Places the order or finds an earlier one, polls until the film is done, saves it and then
   * releases the order. How it ends decides whether the order is forgotten or kept for another
   * try.
   */
  async generateVideo(request: FilmRequest): Promise<MediaResult<Film>> {
    const { model, durationSeconds = DEFAULT_DURATION_SEC, aspectRatio = '16:9' } = request
    const { pollTimeoutMs = DEFAULT_TIMEOUT_MS, signal } = request
    // Trimmed before the request is built, so blanks around the prompt do not turn a repeated
    // order into a new one.
    const prompt = request.prompt.trim()
    if (!prompt) return { error: 'Prompt is required.', code: 'other' }
    return this.#work.run({
      kind: 'video',
      model,
      nobody: 'No video-capable API key is connected. Add a Google AI Studio key (Veo) in Settings → Add API.',
      run: async (selection) => {
        const parameters = { aspectRatio, durationSeconds, sampleCount: 1, personGeneration: 'allow_adult' }
        const path = `/models/${modelPath(selection.model)}:predictLongRunning`
        // This object is both sent and hashed to recognise the order. A value that changes from
        // call to call, such as a time, would make each order a new one.
        const request = { path, body: { instances: [{ prompt }], parameters } }
        const order = await this.#orders.place(selection, request, () => this.#start(selection, request))
        // Nothing has been marked as awaited yet, so there is nothing to release.
        if ('error' in order) return order
        let isOver = false
        // A signal that had already fired does not fire again; the check in `#waitForEnd` catches
        // that case.
        signal?.addEventListener('abort', () => order.leave(false), { once: true }) // the same may be ordered again at once
        try {
          const ended = await this.#waitForEnd(order.operation, selection, pollTimeoutMs, signal)
          const film = 'error' in ended ? ended : await this.#save(ended.response, prompt, durationSeconds, selection)
          if (!('error' in film)) {
            // If the account has changed meanwhile, the film is still returned, but its order
            // stays on record.
            isOver = this.#work.isOfThisAccount(selection)
            return film
          }
          // A timeout is final just for an order older than 30 minutes. After the default wait of
          // 240 s a new order is far from that, so it is kept.
          const isGivenUp = film.code === 'timeout' && !signal?.aborted && order.isOverdue()
          isOver = film.code === 'other' || film.code === 'content_policy' || isGivenUp
          // A rejected key keeps the order too, but its message goes out without the advice to
          // order again.
          return isOver || film.code === 'auth' ? film : keptOrder(film)
        } catch (error) {
          // Here `other` does not end the order: `isOver` is still false, so after a full disk,
          // say, the film can be fetched again.
          return keptOrder({ error: `The film could not be saved: ${errorMessage(error)}`, code: 'other' })
        } finally {
          // Runs on each way out. Without it the film would still count as awaited, and the same
          // order would start and pay for a second one.
          order.leave(isOver)
        }
      },
    })
  }

  /**
   * Called by `FilmOrders` when no earlier order can be taken up. An empty name is refused, since
   * it would be stored and then polled in vain.
   */
  async #start(selection: MediaOrder, request: MediaRequest): Promise<{ operation: string } | CallFailure> {
    const started = await this.#work.calls.ask(selection, request, WORDING)
    if ('error' in started) return started
    const { name } = started.body
    return isText(name) && name ? { operation: name } : { error: 'Veo returned no operation name.', code: 'other' }
  }

  async #waitForEnd(
    operation: string,
    selection: MediaOrder,
    timeoutMs: number,
    signal: AbortSignal | undefined,
  ): Promise<{ response: unknown } | CallFailure> {
    // Remembers a network failure of the latest poll alone. If a later poll gets through and the
    // film is not done, the end is a timeout and not an unreachable service.
    let unreachable: CallFailure | null = null
    for await (const _ of polls(this.#work.clock, { ...PACE, timeoutMs })) {
      if (signal?.aborted) return { error: 'Stopped.', code: 'timeout' }
      const path = `/${modelPath(operation)}`
      const answer = await this.#work.calls.ask(selection, { path, timeoutMs: SHORT_TIMEOUT_MS }, POLL)
      unreachable = null
      if ('error' in answer) {
        if (answer.code === 'auth') return answer
        if (answer.code === 'network') unreachable = answer
        // One failed poll says nothing about the film, so the next one tries again. A rejected
        // key, by contrast, ends the wait at once.
        continue
      }
      const reason = messageIn(answer.body)
      // The service itself reports that the film failed. The code `other` makes `generateVideo`
      // forget the order, so the next one starts afresh.
      if (reason) return { error: reason, code: 'other' }
      if (answer.body.done === true) return { response: answer.body.response }
    }
    const seconds = Math.round(timeoutMs / 1_000)
    const error = `Veo did not finish within ${seconds}s. Try a shorter prompt or fewer samples.`
    return unreachable ?? { error, code: 'timeout' }
  }

  async #save(
    response: unknown,
    prompt: string,
    durationSec: number,
    selection: MediaOrder,
  ): Promise<Film | CallFailure> {
    const { model, providerId, userDataRoot } = selection
    const answered =
      isRecord(response) && isRecord(response.generateVideoResponse) ? response.generateVideoResponse : {}
    const samples = recordsIn(answered.generatedSamples)
    if (samples.length === 0) {
      // Gives the first reason that is text. With a reason the missing film counts as a matter of
      // policy, without one as a plain failure; both end the order.
      const reason = Array.isArray(answered.raiMediaFilteredReasons) && answered.raiMediaFilteredReasons.find(isText)
      if (reason) return { error: reason, code: 'content_policy' }
      return { error: 'Veo finished but produced no samples.', code: 'other' }
    }
    const attachments: MediaAttachment[] = []
    for (const [index, { video }] of samples.entries()) {
      const bytes = isRecord(video) ? await this.#readFilm(video, selection) : undefined
      // Skips a sample without bytes, whether undefined or empty, and goes on. `index` stays the
      // sample's place in the answer, so it may have gaps.
      if (!bytes?.length) continue
      const given = isRecord(video) ? video.mimeType : undefined
      const mimeType = isText(given) && given ? given : 'video/mp4'
      // `video/webm` gives webm and `video/quicktime` mov; other types are stored as mp4.
      const extension = mimeType.includes('webm') ? 'webm' : mimeType.includes('quicktime') ? 'mov' : 'mp4'
      attachments.push(
        await this.#work.files.writeMediaFile({
          userDataRoot,
          type: 'video',
          bytes,
          mimeType,
          extension,
          request: prompt,
          index,
        }),
      )
    }
    if (attachments.length === 0) {
      // It lies there for two days, and may be had another time.
      const isThere = samples.some(({ video }) => isRecord(video) && isText(video.uri))
      // The code decides what becomes of the order: `network` keeps it for another download,
      // `other` ends it.
      return { error: 'Veo finished but no decodable video bytes.', code: isThere ? 'network' : 'other' }
    }
    // Priced by the second, for films that were saved: at a price of 0.5, two films of 8 seconds
    // cost 8.
    const costUsd = priceOf(VIDEO_COSTS, model, DEFAULT_VIDEO_COST) * durationSec * attachments.length
    return { attachments, model, providerId, durationSec, costUsd }
  }

  /**
   * Bytes in the answer come before an address, which saves a download. With neither, the sample
   * counts as empty.
   */
  async #readFilm(video: Record<string, unknown>, { apiKey }: MediaOrder): Promise<Buffer | undefined> {
    const { bytesBase64Encoded: data, uri } = video
    if (isText(data) && data) return Buffer.from(data, 'base64')
    if (!isText(uri) || !uri) return undefined
    // An address that already has a query, as in `?alt=media`, gets `&key=`, and one without gets
    // `?key=`.
    const address = `${uri}${uri.includes('?') ? '&' : '?'}key=${encodeURIComponent(apiKey)}`
    return this.#work.calls.download(outsideAddress(address), { 'x-goog-api-key': apiKey })
  }
}

/**
 * Puts exactly one full stop between the error and the advice, whether or not the error had one.
 * The code stays as it was.
 */
function keptOrder({ error, ...failure }: CallFailure): CallFailure {
  return { ...failure, error: `${error.replace(/\.?$/, '.')} ${KEPT}` }
}
