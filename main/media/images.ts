/** Pictures from words, and from other pictures. */
import { readFile } from 'node:fs/promises'
import type { MediaAttachment } from '../../window-bridge/media.ts'
import { isNumber, isText } from '../../window-bridge/shapes.ts'
import { uprightPhoto } from '../files/upright-photo.ts'
import { outsideAddress } from '../outside-address.ts'
import { aspectRatioOf, GEMINI_IMAGE, imagen, openAiEdit, openAiGeneration } from './image-texts.ts'
import { inlineDataIn, saidInstead, toMediaFiles } from './media-answers.ts'
import { type InputRules, nameOf } from './media-files.ts'
import { IMAGE_EDIT_COSTS, IMAGE_GENERATION_COSTS } from './media-models.ts'
import type { MediaOrder } from './media-providers.ts'
import { type CallFailure, modelPath, recordsIn, type Wording } from './media-request.ts'
import { badInput, isMediaFailure, type MediaFiles, type MediaResult } from './media-result.ts'
import { isUnknownModel, type MediaWork } from './media-work.ts'
import { generateWithReplicate } from './replicate-images.ts'

/**
 * Draws, edits and varies pictures through whichever service is selected for the order. The public
 * methods check their input first, so a bad path or an empty prompt ends before any service is
 * asked. They then hand a callback to the shared work object, which calls it with a selection, and
 * the callback picks the service by strategy and model. Each private path asks, decodes the
 * pictures, writes them to files and prices them by the number written. Failures travel as values
 * with an `error` key, and that key is what the steps test for.
 */
const MAX_IMAGES = 4
const DEFAULT_SIZE = '1024x1024'
/** xAI's models draw in one size, and want to hear of none. */
const REFUSED_SIZE = /not supported: size\b/i
/**
 * It serves two ends: variations are ordered from it by name, and an edit with it must ask for
 * base64 expressly.
 */
const VARIATION_MODEL = 'dall-e-2'
const VARIATION =
  'Generate a stylistic variation of this image. Keep the subject and composition similar but vary lighting, mood, color treatment, or rendering style.'
/**
 * PNG is absent because mimeTypeOf falls back to it.
 */
const MIME_TYPES: Record<string, string> = { '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.webp': 'image/webp' }

/**
 * Shared by edits and variations. Each request spreads it into a new object with the agent's own
 * folders, so one agent's folders never reach another's check.
 */
const IMAGE_INPUT: InputRules = {
  subject: 'Image',
  missing: 'Missing image path.',
  notFound: 'Image not found',
  unsupported: (extension) => `Unsupported image format: ${extension}. Use png / jpg / webp.`,
  extensions: ['.png', '.jpg', '.jpeg', '.webp'],
  folders: ['Desktop', 'Downloads', 'Documents', 'Pictures'],
}

type Common = { size?: string | undefined; n?: number | undefined; model?: string | undefined }
export type ImageRequest = Common & { prompt: string }
type OfAgent = Pick<InputRules, 'ownFolders'>
export type ImageEditRequest = Common & OfAgent & { imagePath: string; prompt: string; maskPath?: string | undefined }
export type ImageVariationRequest = Common & OfAgent & { imagePath: string }

/**
 * Told apart by `'error' in answer`, so files must never carry a key of that name.
 */
type Answer = MediaFiles | CallFailure

export class Images {
  readonly #work: MediaWork

  constructor(work: MediaWork) {
    this.#work = work
  }

  /**
   * The prompt is trimmed once here, and the trimmed text is both sent and used to name the files.
   * Count and size are settled before a service is chosen, so every strategy gets a count from 1
   * to 4 and a size that is never empty.
   */
  async generateImage({ prompt, size, n, model }: ImageRequest): Promise<MediaResult<MediaFiles>> {
    const text = prompt.trim()
    if (!text) return { error: 'Prompt is required.', code: 'other' }
    const order = { prompt: text, count: countOf(n), size: sizeOf(size) }
    return this.#work.run({
      kind: 'image',
      model,
      nobody:
        'No image-capable API key is connected. Add an OpenAI key (gpt-image-1 / dall-e), a Google key (Imagen / nano-banana), or any OpenAI-compat endpoint with an image model in Settings → Add API.',
      run: (selection) => {
        if (selection.strategy === 'replicate') return generateWithReplicate(order, selection, this.#work)
        if (selection.strategy === 'openai') return this.#generateWithOpenAi(order, selection)
        // What remains is Google, which has two kinds of models with different request forms:
        // names that begin with "imagen-" go to predict, the rest to generateContent.
        return /^imagen-/i.test(selection.model)
          ? this.#generateWithImagen(order, selection)
          : this.#generateWithGemini(order, selection)
      },
    })
  }

  /**
   * Prompt, picture and mask are checked in this order, and the first failure is the answer. The
   * later steps use the path that the check returns, not the one requested, since the check
   * normalises it. Mask, count and size reach only the OpenAI branch.
   */
  async editImage(request: ImageEditRequest): Promise<MediaResult<MediaFiles>> {
    const { imagePath, maskPath, size, n, model, ownFolders } = request
    const rules = { ...IMAGE_INPUT, ownFolders }
    const prompt = request.prompt.trim()
    if (!prompt) return badInput('Missing prompt.')
    const image = this.#work.files.checkInputFile(imagePath, rules)
    if (isMediaFailure(image)) return image
    const mask = maskPath ? this.#work.files.checkInputFile(maskPath, rules) : null
    if (mask && isMediaFailure(mask)) return mask
    return this.#work.run({
      kind: 'edit',
      model,
      nobody:
        'No image-edit-capable API key is connected. Add an OpenAI key (gpt-image-1 / dall-e-2) or a Google key (Gemini Flash Image) in Settings → Add API.',
      run: (selection) =>
        selection.strategy === 'google'
          ? this.#editWithGemini(prompt, selection, image.path)
          : this.#editWithOpenAi(
              { prompt, mask: mask?.path, count: countOf(n), size: sizeOf(size) },
              selection,
              image.path,
            ),
    })
  }

  async makeImageVariation({
    imagePath,
    size,
    n,
    model,
    ownFolders,
  }: ImageVariationRequest): Promise<MediaResult<MediaFiles>> {
    const image = this.#work.files.checkInputFile(imagePath, { ...IMAGE_INPUT, ownFolders })
    if (isMediaFailure(image)) return image
    return this.#work.run({
      kind: 'edit',
      model,
      nobody:
        'No image-variation-capable API key is connected. Variations require dall-e-2 (OpenAI) or Gemini Flash Image (Google).',
      // The copy of the selection replaces the chosen model, so the call and its price go by the
      // variation model. When that model is unknown to the service, the untouched selection does
      // an ordinary edit with a fixed prompt instead; any other failure is returned as it is.
      run: async (selection) => {
        if (selection.strategy === 'google') return this.#editWithGemini(VARIATION, selection, image.path)
        const varied = await this.#varyWithOpenAi(
          { ...selection, model: VARIATION_MODEL },
          image.path,
          countOf(n),
          size,
        )
        // The only model that varies pictures has gone; others can be told to.
        return isUnknownModel(varied)
          ? this.#editWithOpenAi({ prompt: VARIATION, count: countOf(n), size: DEFAULT_SIZE }, selection, image.path)
          : varied
      },
    })
  }

  // ---- OpenAI and those that speak like it

  async #generateWithOpenAi(
    { prompt, count: n, size }: { prompt: string; count: number; size: string },
    selection: MediaOrder,
  ): Promise<Answer> {
    const { model, baseUrl } = selection
    // For other models this is false, and spreading false adds no field to the body.
    const format = model.startsWith('dall-e') && { response_format: 'b64_json' }
    const draw = (shape: { size?: string }) => {
      const request = { path: '/images/generations', body: { model, prompt, n, ...shape, ...format } }
      return this.#readImageList(request, selection, openAiGeneration(baseUrl), prompt, IMAGE_GENERATION_COSTS)
    }
    // The first try names the size. Only when the error says that size is not supported does a
    // second go out without it, and its answer stands, even if it is a failure.
    const drawn = await draw({ size })
    return 'error' in drawn && REFUSED_SIZE.test(drawn.error) ? draw({}) : drawn
  }

  async #editWithOpenAi(
    { prompt, mask, count, size }: { prompt: string; mask?: string | undefined; count: number; size: string },
    selection: MediaOrder,
    image: string,
  ): Promise<Answer> {
    const { model, baseUrl } = selection
    const form = new FormData()
    // toUpload returns the file and its name as a pair, which the spread turns into the second and
    // third arguments of append.
    form.append('image', ...(await toUpload(image)))
    if (mask) form.append('mask', ...(await toUpload(mask)))
    // Form fields are texts, so the count is written as one: 2 becomes '2'.
    for (const [name, value] of Object.entries({ model, prompt, n: `${count}`, size })) form.append(name, value)
    if (model === VARIATION_MODEL) form.append('response_format', 'b64_json')
    const request = { path: '/images/edits', body: form }
    return this.#readImageList(request, selection, openAiEdit(`${baseUrl}/images/edits`), prompt, IMAGE_EDIT_COSTS)
  }

  /**
   * The endpoint takes no prompt, so the word 'variation' stands in for it when the files are
   * named.
   */
  async #varyWithOpenAi(
    selection: MediaOrder,
    image: string,
    count: number,
    size: string | undefined,
  ): Promise<Answer> {
    const form = new FormData()
    form.append('image', ...(await toUpload(image)))
    const fields = { model: VARIATION_MODEL, n: `${count}`, size: size || DEFAULT_SIZE, response_format: 'b64_json' }
    for (const [name, value] of Object.entries(fields)) form.append(name, value)
    const request = { path: '/images/variations', body: form }
    const wording = openAiEdit(`${selection.baseUrl}/images/variations`)
    return this.#readImageList(request, selection, wording, 'variation', IMAGE_EDIT_COSTS)
  }

  /**
   * Shared by generation, edits and variations, whose answers all carry a `data` list. An item may
   * hold the picture itself or a link to it; base64 is preferred, as it needs no second request.
   * An empty list and a list without one usable picture give different errors.
   */
  async #readImageList(
    request: { path: string; body: object | FormData },
    selection: MediaOrder,
    wording: Wording,
    name: string,
    costs: Record<string, number>,
  ): Promise<Answer> {
    const { calls, files } = this.#work
    const answer = await calls.ask(selection, request, wording)
    if ('error' in answer) return answer
    const items = recordsIn(answer.body.data)
    if (items.length === 0) return { error: 'Image endpoint returned no images.', code: 'other' }
    const { userDataRoot } = selection
    const attachments: MediaAttachment[] = []
    for (const [index, { b64_json: data, url }] of items.entries()) {
      const bytes =
        isText(data) && data
          ? Buffer.from(data.replace(/^data:[^,]*,/, ''), 'base64') // some write a whole data address
          : isText(url)
            ? await calls.download(outsideAddress(url))
            : null
      // Skips an item without bytes but keeps the places of the others: if the second of three is
      // empty, the files get indexes 0 and 2, and the last name ends in '-3'.
      if (!bytes?.length) continue
      const png = { type: 'image', mimeType: 'image/png', extension: 'png' } as const
      attachments.push(await files.writeMediaFile({ userDataRoot, ...png, bytes, request: name, index }))
    }
    if (attachments.length === 0) {
      return { error: 'Image endpoint returned items but none could be decoded.', code: 'other' }
    }
    // The price is multiplied by the files written, so skipped items cost nothing here.
    return toMediaFiles(attachments, selection, costs)
  }

  // ---- Google

  async #generateWithImagen(
    { prompt, count, size }: { prompt: string; count: number; size: string },
    selection: MediaOrder,
  ): Promise<Answer> {
    const { calls, files } = this.#work
    // Imagen draws several pictures in one request and takes a ratio, not pixels: '1024x1792' is
    // sent as '9:16'.
    const parameters = { sampleCount: count, aspectRatio: aspectRatioOf(size), personGeneration: 'allow_adult' }
    const request = {
      path: `/models/${modelPath(selection.model)}:predict`,
      body: { instances: [{ prompt }], parameters },
    }
    const answer = await calls.ask(selection, request, imagen(selection.baseUrl))
    if ('error' in answer) return answer
    const predictions = recordsIn(answer.body.predictions)
    if (predictions.length === 0) return { error: 'Imagen returned no predictions.', code: 'other' }
    const { userDataRoot } = selection
    const attachments: MediaAttachment[] = []
    for (const [index, { bytesBase64Encoded: data, mimeType }] of predictions.entries()) {
      // The index comes from the list of predictions, so a skipped one leaves a gap in the
      // numbering.
      if (!isText(data) || !data) continue
      const bytes = Buffer.from(data, 'base64')
      attachments.push(
        await files.writeMediaFile({ userDataRoot, ...pictureType(mimeType), bytes, request: prompt, index }),
      )
    }
    if (attachments.length === 0) {
      return { error: 'Imagen returned predictions but no decodable images.', code: 'other' }
    }
    return toMediaFiles(attachments, selection, IMAGE_GENERATION_COSTS)
  }

  /** These models draw one picture for each request. */
  async #generateWithGemini(
    { prompt, count, size }: { prompt: string; count: number; size: string },
    selection: MediaOrder,
  ): Promise<Answer> {
    const aspectRatio = aspectRatioOf(size)
    const shape = aspectRatio === '1:1' ? {} : { imageConfig: { aspectRatio } } // older models know no other
    const attachments: MediaAttachment[] = []
    let failure: CallFailure | undefined
    // The requests go out one after another, and the first failure ends the loop. If the second of
    // three fails, the answer holds the first picture and no error; a failure is returned only
    // when nothing was drawn.
    for (let picture = 0; picture < count; picture++) {
      // The number drawn so far is the first index of the next answer, which keeps the numbered
      // suffixes of one order from repeating.
      const drawn = await this.#drawWithGemini([{ text: prompt }], prompt, selection, attachments.length, shape)
      if ('error' in drawn) {
        failure = drawn
        break
      }
      attachments.push(...drawn.attachments)
    }
    // What is drawn is paid for.
    return failure && attachments.length === 0 ? failure : toMediaFiles(attachments, selection, IMAGE_GENERATION_COSTS)
  }

  /**
   * Sends the words and the picture as two parts of one message. No shape is passed, so the
   * request names no aspect ratio.
   */
  async #editWithGemini(prompt: string, selection: MediaOrder, image: string): Promise<Answer> {
    const data = (await readPhoto(image)).toString('base64')
    const parts = [{ text: prompt }, { inlineData: { mimeType: mimeTypeOf(image), data } }]
    const drawn = await this.#drawWithGemini(parts, prompt, selection, 0)
    return 'error' in drawn ? drawn : toMediaFiles(drawn.attachments, selection, IMAGE_EDIT_COSTS)
  }

  /**
   * One request, used by drawing and editing alike. An answer may hold several pictures, so they
   * are numbered on from firstIndex: with firstIndex 2, two pictures get 2 and 3. It leaves
   * pricing to the callers, because they use different cost tables and drawing adds up several
   * answers first.
   */
  async #drawWithGemini(
    parts: object[],
    name: string,
    selection: MediaOrder,
    firstIndex: number,
    shape: object = {},
  ): Promise<{ attachments: MediaAttachment[] } | CallFailure> {
    const { calls, files } = this.#work
    const request = {
      path: `/models/${modelPath(selection.model)}:generateContent`,
      body: { contents: [{ parts }], generationConfig: { responseModalities: ['IMAGE'], ...shape } },
    }
    const answer = await calls.ask(selection, request, GEMINI_IMAGE)
    if ('error' in answer) return answer
    const { userDataRoot } = selection
    const attachments: MediaAttachment[] = []
    for (const { data, mimeType } of inlineDataIn(answer.body)) {
      const bytes = Buffer.from(data, 'base64')
      const index = firstIndex + attachments.length
      attachments.push(
        await files.writeMediaFile({ userDataRoot, ...pictureType(mimeType), bytes, request: name, index }),
      )
    }
    if (attachments.length > 0) return { attachments }
    // The model's own words explain a missing picture best; saidInstead gives an empty text when
    // there are none, and then the fixed sentence is used.
    const error =
      saidInstead(answer.body) || 'Google image-edit returned no image part. Try a more specific edit prompt.'
    return { error, code: 'other' }
  }
}

/**
 * Keeps the count from 1 to 4 whatever was asked: 0 gives 1, 2.5 rounds to 3, 9 gives 4, and a
 * missing count or NaN gives 1.
 */
function countOf(n: number | undefined): number {
  return Math.min(MAX_IMAGES, Math.max(1, Math.round(isNumber(n) && !Number.isNaN(n) ? n : 1)))
}

function sizeOf(size: string | undefined): string {
  return !size || size === 'auto' ? DEFAULT_SIZE : size
}

/**
 * A missing or empty type counts as PNG. The test is for a part of the type, so 'image/jpeg' gives
 * 'jpg'.
 */
function pictureType(mimeType: unknown) {
  const type = isText(mimeType) && mimeType ? mimeType : 'image/png'
  const extension = type.includes('jpeg') ? 'jpg' : type.includes('webp') ? 'webp' : 'png'
  return { type: 'image' as const, mimeType: type, extension }
}

/**
 * Falls back to the bytes as read when uprightPhoto gives null or undefined.
 */
async function readPhoto(path: string): Promise<Buffer> {
  const picture = await readFile(path)
  return (await uprightPhoto(picture)) ?? picture
}

async function toUpload(path: string): Promise<[file: Blob, name: string]> {
  return [new Blob([new Uint8Array(await readPhoto(path))], { type: mimeTypeOf(path) }), nameOf(path)]
}

/**
 * Goes by the ending in any case of letters: 'Cat.JPG' gives 'image/jpeg'. A path without an
 * ending looks up an empty key, finds nothing and counts as PNG.
 */
function mimeTypeOf(path: string): string {
  return MIME_TYPES[/\.\w+$/.exec(path)?.[0].toLowerCase() ?? ''] ?? 'image/png'
}
