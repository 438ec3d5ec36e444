/** A model talks with the user about an orb, and then writes it. */
import { isDeepStrictEqual } from 'node:util'
import type { ChatMessage, GeneratedOrb, OrbOrder } from '../../../window-bridge/orbs.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { parseJsonReply } from '../../model-text/json-reply.ts'
import { answerText } from '../../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import { roomForLongAnswer, roomForShortAnswer } from '../../providers/completions/short-answer.ts'
import { ModelUnavailableError, NO_MODEL_FOR_ORBS_TEXT, toFriendlyErrorMessage } from '../../providers/failure-texts.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'
import { type ParsedOrb, parseGeneratedOrb } from './orb-manifest.ts'
import { ORB_CREATOR_PROMPT, ORB_DESIGN_PROMPT } from './orb-prompts.ts'

/**
 * Answers a design talk with plain text, or turns the same kind of conversation into a parsed orb.
 * Both ways go through #ask, which puts a system prompt before the conversation, and through
 * #tellingFriendly, which logs a failure and throws one that the user can read. Orders are also
 * kept by tab: the same conversation gets the promise that is already there, another one aborts it
 * and starts anew. The written orb is read as JSON, checked, and then given the permissions that
 * its page uses.
 */
const DESIGN_TOKENS = 1_200
const ORB_TOKENS = 8_000

type Dependencies = {
  providerManager: Pick<ProviderManager, 'getDefaultModel'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  logError: (message: string, error: unknown) => void
}

export class OrbGeneration {
  readonly #dependencies: Dependencies
  /** By tab. A page that is loaded anew while its orb is written asks for it again, and it is paid for. */
  readonly #orders = new Map<
    string,
    { conversation: ChatMessage[]; orb: Promise<GeneratedOrb>; abort: AbortController }
  >()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  design(conversation: ChatMessage[]): Promise<string> {
    return this.#tellingFriendly('IPC design-orb', false, async () => {
      const limit = (model: string) => roomForShortAnswer(model, DESIGN_TOKENS)
      const reply = (await this.#ask(ORB_DESIGN_PROMPT, conversation, limit)).trim()
      if (!reply) throw new Error('No response from model')
      return reply
    })
  }

  generate(conversation: ChatMessage[], tabId: string): Promise<GeneratedOrb> {
    const open = this.#orders.get(tabId)
    // Compared by content, since a repeated request brings an array of its own. A finished order
    // stays too, so asking again returns the same orb without a new completion.
    if (open && isDeepStrictEqual(open.conversation, conversation)) return open.orb
    this.endOrder(tabId)
    const abort = new AbortController()
    const order = { conversation, abort, orb: this.#write(conversation, abort.signal) }
    this.#orders.set(tabId, order)
    // A failed order is forgotten, so that the same conversation can be tried again. The
    // comparison spares a newer order of the tab when an aborted one fails late. The caller still
    // sees the failure, as it holds the promise itself.
    order.orb.catch(() => this.#orders.get(tabId) === order && this.#orders.delete(tabId))
    return order.orb
  }

  listOrders(): OrbOrder[] {
    return [...this.#orders].map(([tabId, { conversation }]) => ({ tabId, conversation }))
  }

  /** What is not written yet never will be. */
  endOrder(tabId: string): void {
    // The signal reaches the completion through the options in #write. Ending a tab without an
    // order does nothing.
    this.#orders.get(tabId)?.abort.abort()
    this.#orders.delete(tabId)
  }

  /** Another account's tabs come next. */
  endOrders(): void {
    for (const tabId of [...this.#orders.keys()]) this.endOrder(tabId)
  }

  #write(conversation: ChatMessage[], signal: AbortSignal): Promise<GeneratedOrb> {
    return this.#tellingFriendly('IPC generate-orb', true, async () => {
      const options = { response_format: { type: 'json_object' }, signal } as const
      const limit = (model: string) => roomForLongAnswer(model, ORB_TOKENS)
      const reply = await this.#ask(ORB_CREATOR_PROMPT, conversation, limit, options)
      if (!reply) throw new Error('No response from model')
      return withNeededPermissions(parseGeneratedOrb(parseJsonReply(reply, isRecord)))
    })
  }

  async #ask(
    system: string,
    conversation: ChatMessage[],
    limit: (model: string) => number,
    options: object = {},
  ): Promise<string> {
    // Looked up for each request, so another default model counts from the next one. The limit
    // comes as a function because the room depends on the model, which is known only here.
    const model = this.#dependencies.providerManager.getDefaultModel()
    if (!model) throw new ModelUnavailableError(NO_MODEL_FOR_ORBS_TEXT)
    const { response } = await this.#dependencies.completionTransport.resilientCompletion({
      model,
      messages: [{ role: 'system', content: system }, ...conversation],
      max_completion_tokens: limit(model),
      isForUser: true,
      ...options,
    })
    return answerText(response)
  }

  async #tellingFriendly<Value>(label: string, isGeneration: boolean, work: () => Promise<Value>): Promise<Value> {
    try {
      return await work()
    } catch (error) {
      this.#dependencies.logError(label, error)
      // The caller gets only the friendly text; the error itself goes to the log.
      throw new Error(toFriendlyErrorMessage(error, { isGeneration }))
    }
  }
}

/** By the part of the API that needs it. */
const PERMISSIONS = new Map([
  ['db', 'database'],
  ['ml', 'ml_access'],
  ['vectors', 'ml_access'],
  ['cron', 'cron_access'],
  ['browser', 'browser_access'],
  ['screen', 'screen_access'],
])

/** Models forget what their own page needs, and it could do nothing. The user is asked about what opens more than the orb. */
function withNeededPermissions({ manifest, ...orb }: ParsedOrb): ParsedOrb {
  // Finds each use of the API in the page. One with tarvio.db and tarvio.storage yields only
  // 'database', because parts that aren't in PERMISSIONS add nothing.
  const needed = [...orb.panelHtml.matchAll(/\btarvio\.(\w+)/g)].flatMap(([, part]) => PERMISSIONS.get(part!) ?? [])
  // Many uses of one part end as a single key: two of tarvio.ml and one of tarvio.vectors give {
  // ml_access: true }.
  const granted = Object.fromEntries(needed.map((permission) => [permission, true]))
  // What is needed comes last and so wins over a false in the manifest. Other permissions stay as
  // the model wrote them.
  return { ...orb, manifest: { ...manifest, permissions: { ...manifest.permissions, ...granted } } }
}
