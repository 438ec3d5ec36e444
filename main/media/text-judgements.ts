/** What services say of a text without answering it: its place among other texts, and whether it breaks their rules. */
import { isNumber, isRecord, listOf } from '../../window-bridge/shapes.ts'
import { EMBEDDING_COSTS, priceOf } from './media-models.ts'
import type { MediaProviderSelection } from './media-providers.ts'
import { type CallFailure, modelPath, recordsIn, SHORT_TIMEOUT_MS, type Wording } from './media-request.ts'
import { badInput, type Embeddings, type MediaResult, type Moderation } from './media-result.ts'
import type { MediaWork } from './media-work.ts'

/**
 * Dollars per million tokens, the unit that describe reckons in.
 */
const DEFAULT_OPENAI_COST = 0.02
/**
 * A rough measure for Google's path, where the tokens are estimated from the length.
 */
const CHARACTERS_PER_TOKEN = 4

/**
 * Made anew for each call, because the base address comes with the selection; the subject opens
 * the sentences about failed calls and unreadable answers.
 */
const openAi = (baseUrl: string, subject: 'Embeddings' | 'Moderation'): Wording => ({
  unreachable: `Could not reach ${baseUrl}`,
  rejected: 'API key was rejected.',
  limited: 'Rate-limited.',
  failed: (status) => `${subject} call failed (${status}).`,
  notJson: `${subject} endpoint returned non-JSON`,
})
const GOOGLE: Wording = {
  unreachable: 'Could not reach Google embeddings',
  rejected: 'Google API key was rejected.',
  limited: 'Rate-limited by Google.',
  failed: (status) => `Google embeddings failed (${status}).`,
  notJson: 'Google embeddings returned non-JSON',
}

export class TextJudgements {
  readonly #work: MediaWork

  constructor(work: MediaWork) {
    this.#work = work
  }

  async generateEmbeddings(request: {
    input: string | string[]
    model?: string | undefined
  }): Promise<MediaResult<Embeddings>> {
    // A single text becomes a list of one, so that both kinds of input take the same way from
    // here.
    const texts = [request.input].flat()
    // Refused only when all texts are blank; a blank one among others is sent along. An empty list
    // is refused too, since every holds for no elements, and #embedWithGoogle relies on at least
    // one text.
    if (texts.every((text) => !text.trim())) return badInput('Input is required.')
    return this.#work.run({
      kind: 'embedding',
      model: request.model,
      nobody:
        'No embeddings-capable API key is connected. Add an OpenAI / Google / Voyage / Cohere key in Settings → Add API.',
      run: (selection) =>
        selection.strategy === 'google'
          ? this.#embedWithGoogle(texts, selection)
          : this.#embedWithOpenAi(texts, selection),
    })
  }

  /**
   * Unlike the embeddings, which send their texts as they came, this sends the trimmed text.
   */
  async moderateContent(request: { text: string; model?: string | undefined }): Promise<MediaResult<Moderation>> {
    const input = request.text.trim()
    if (!input) return badInput('Text is required.')
    return this.#work.run({
      kind: 'moderation',
      model: request.model,
      nobody:
        'No moderation-capable API key is connected. Add an OpenAI key (the moderation endpoint is free) in Settings → Add API.',
      run: async (selection) => {
        const { model, providerId, baseUrl } = selection
        const call = { path: '/moderations', body: { model, input }, timeoutMs: SHORT_TIMEOUT_MS }
        const answer = await this.#work.calls.ask(selection, call, openAi(baseUrl, 'Moderation'))
        if ('error' in answer) return answer
        // One text was sent, so one result is enough.
        const [result] = recordsIn(answer.body.results)
        if (!result) return { error: 'Moderation endpoint returned no result.', code: 'other' }
        // Without usable scores the categories still come back, each with a score of 0.
        const scores = isRecord(result.category_scores) ? result.category_scores : {}
        // The categories decide what is listed, and scores are only looked up for them: with
        // categories { hate: true } and scores { hate: 0.9, spam: 0.1 }, the answer holds hate
        // alone.
        const categories = Object.entries(isRecord(result.categories) ? result.categories : {}).map(
          ([category, flagged]) => {
            const score = scores[category]
            return { category, flagged: flagged === true, score: isNumber(score) ? score : 0 }
          },
        )
        // Only a real true counts as flagged, here as in each category; a text such as "true" does
        // not.
        return { flagged: result.flagged === true, categories, model, providerId }
      },
    })
  }

  async #embedWithOpenAi(input: string[], selection: MediaProviderSelection): Promise<Embeddings | CallFailure> {
    const { model, baseUrl } = selection
    const call = { path: '/embeddings', body: { model, input }, timeoutMs: SHORT_TIMEOUT_MS }
    const answer = await this.#work.calls.ask(selection, call, openAi(baseUrl, 'Embeddings'))
    if ('error' in answer) return answer
    const { data, usage } = answer.body
    // An entry without a number for its index sorts as if it were the first.
    const place = ({ index }: Record<string, unknown>) => (isNumber(index) ? index : 0)
    // Callers match vectors to texts by position, so the order follows the index and not the order
    // of arrival. The sort is stable: if no entry has an index, the answer's own order stays.
    const vectors = recordsIn(data).sort((one, other) => place(one) - place(other))
    const embeddings = vectors.map(({ embedding }) => embedding).filter(isVector)
    // Needed before describe, which reads the length of the first vector without checking that
    // there is one.
    if (embeddings.length === 0) return { error: 'Embeddings endpoint returned no vectors.', code: 'other' }
    // Where the answer counts no tokens, both the count and the cost come out as 0.
    const tokens = isRecord(usage) && isNumber(usage.prompt_tokens) ? usage.prompt_tokens : 0
    return describe(embeddings, tokens, selection, DEFAULT_OPENAI_COST)
  }

  /** It counts no tokens. */
  async #embedWithGoogle(texts: string[], selection: MediaProviderSelection): Promise<Embeddings | CallFailure> {
    const requests = texts.map((text) => ({ model: `models/${selection.model}`, content: { parts: [{ text }] } }))
    // The first request always exists, because generateEmbeddings refuses an empty list; this is
    // what the "only!" below rests on.
    const [only, ...others] = requests
    const isSingle = others.length === 0
    // One text is sent as the bare request to embedContent, several as a list under requests to
    // batchEmbedContents. Path, body and the reading of the answer must agree on which of the two
    // it is.
    const path = `/models/${modelPath(selection.model)}:${isSingle ? 'embedContent' : 'batchEmbedContents'}`
    const call = { path, body: isSingle ? only! : { requests }, timeoutMs: SHORT_TIMEOUT_MS }
    const answer = await this.#work.calls.ask(selection, call, GOOGLE)
    if ('error' in answer) return answer
    // A single answer holds one record under embedding, a batch a list under embeddings; from here
    // both are lists.
    const found = isSingle ? [answer.body.embedding].filter(isRecord) : recordsIn(answer.body.embeddings)
    const embeddings = found.map(({ values }) => values).filter(isVector)
    if (embeddings.length === 0) return { error: 'Google embeddings returned no vectors.', code: 'other' }
    // Summed over all texts before rounding up: two texts of 5 characters give 10 / 4, so 3 tokens
    // and not 4.
    const length = texts.reduce((sum, text) => sum + text.length, 0)
    return describe(embeddings, Math.ceil(length / CHARACTERS_PER_TOKEN), selection, 0)
  }
}

const isNumbers = listOf(isNumber)

/**
 * An empty list is no vector, so the dimensions in the result are at least 1.
 */
function isVector(value: unknown): value is number[] {
  return isNumbers(value) && value.length > 0
}

/**
 * Both services end here. The list must not be empty, as the dimensions are read from its first
 * vector and taken to hold for the rest.
 */
function describe(
  embeddings: number[][],
  promptTokens: number,
  { model, providerId }: MediaProviderSelection,
  defaultCost: number,
): Embeddings {
  // 500 tokens at 0.02 dollars per million cost 0.00001 dollars.
  const costUsd = (promptTokens / 1_000_000) * priceOf(EMBEDDING_COSTS, model, defaultCost)
  return {
    ...{ embeddings, dimensions: embeddings[0]!.length, count: embeddings.length },
    ...{ model, providerId, promptTokens, costUsd },
  }
}
