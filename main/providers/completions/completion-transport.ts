/**
 * Every chat completion of the app goes through here, whoever asks for it: within the budget, to the best provider that
 * serves the model, then to the next one when that fails.
 */
import type { ChatCompletionMessageParam, ChatCompletionMessageToolCall } from 'openai/resources/chat/completions'
import type { CompletionUsage } from 'openai/resources/completions'
import { getModelCapabilities, isKnownModel } from '../../../window-bridge/models/model-capabilities.ts'
import { isY4Model } from '../../../window-bridge/models/model-ids.ts'
import { resolveY4Model } from '../../../window-bridge/models/y4-routing.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { splitContent } from '../../model-text/split-content.ts'
import { withWantedFields } from '../../model-text/wanted-fields.ts'
import { withWholeEmojis } from '../../model-text/whole-emojis.ts'
import { describeProviderError, ModelUnavailableError, NO_ANSWER_TEXT, ProviderError } from '../failure-texts.ts'
import type { OllamaDaemon } from '../ollama/ollama-daemon.ts'
import { isCustomEndpoint, isLocalCall, OLLAMA_PROVIDER_ID, type ProviderClient } from '../provider-entry.ts'
import { classifyProviderError, type ProviderErrorInfo, refusedExtra } from '../provider-errors.ts'
import type { ProviderManager } from '../provider-manager.ts'
import { BudgetExceededError } from '../usage/budget.ts'
import type { CreditTracker } from '../usage/credit-tracker.ts'
import { nameInPriceList } from '../usage/model-pricing.ts'
import { acceptedTool } from './accepted-tools.ts'
import { AnswerStream } from './answer-stream.ts'
import type { Completion, CompletionRequest, StreamedCompletion } from './completion-request.ts'
import { OllamaCallChain, usesOllamaCallChain } from './ollama-call-chain.ts'
import { patientDispatcher } from './patient-dispatcher.ts'

/**
 * Counts providers, not requests: a repeat to the same provider without a refused extra happens
 * inside one attempt.
 */
const MAX_ATTEMPTS = 4
/**
 * Used when a request to resilientCompletion names no limit of its own.
 */
const DEFAULT_ANSWER_TOKENS = 4_096

type Dependencies = {
  providerManager: ProviderManager
  creditTracker: CreditTracker
  ollamaDaemon: Pick<OllamaDaemon, 'ensureOllamaDaemon'>
  log: (message: string) => void
  silenceTimeoutMs?: number
}

/** What some models refuse, and can answer without. */
type Extras = Pick<CompletionRequest, 'tools' | 'temperature'>
/** Sends the request to one provider, with these extras. */
type Call<Answer> = (provider: ProviderClient, extras: Extras) => Promise<Answer>

/**
 * Both public completions hand a closure to #tryProviders, which checks the budget, picks a
 * provider and runs the closure through #callWithoutRefused. What is learned about a provider and
 * model on the way is kept in the two collections below and shapes later calls.
 */
export class CompletionTransport {
  readonly #dependencies: Dependencies
  readonly #ollamaCalls = new OllamaCallChain()
  /** Both by provider and model, for this run of the app. */
  readonly #tellTheirEnd = new Set<string>()
  /**
   * Filled by #callWithoutRefused and not emptied, so a model's refusal of an extra is normally
   * met once and later calls leave the extra out from the start.
   */
  readonly #refused = new Map<string, Set<keyof Extras>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Waits for the whole answer. */
  resilientCompletion(request: CompletionRequest): Promise<Completion> {
    const { signal, response_format, max_completion_tokens = DEFAULT_ANSWER_TOKENS } = request
    // The closure may run several times for one request, once per provider and again for each
    // refused extra. Client, turn and usage record are therefore taken inside it, anew for every
    // run.
    return this.#tryProviders(request, 'non-stream attempt', async (provider, extras) => {
      const { model, providerId } = provider
      const client = await provider.client()
      // Taken only once the client is there, so a client that can't be made leaves no turn to give
      // back.
      const release = await this.waitForTurn(provider, signal, request.isForUser)
      const record = this.#dependencies.creditTracker.beginCall()
      try {
        const response = await client.chat.completions.create(
          {
            ...commonBody(request, provider, extras),
            max_completion_tokens,
            ...(extras.temperature !== undefined && { temperature: extras.temperature }),
            ...(response_format && { response_format }),
          },
          { signal, fetchOptions: patientDispatcher() },
        )
        // Comes before the check of the choices, so tokens that a service reports are counted even
        // if its answer turns out to be unusable.
        recordUsage(record, request, provider, response?.usage)
        // Thrown inside the closure, so a refusal dressed as a success goes the same way as a
        // failed request: an extra may be dropped, or the next provider tried.
        if (!Array.isArray(response?.choices)) throw refusalIn(response)
        for (const { message } of response.choices) {
          // The message is changed in place, so callers get only the text part of what
          // splitContent finds. Null or empty content stays as it is.
          if (message?.content) message.content = splitContent(message.content).text
          for (const call of message?.tool_calls ?? []) putInForm(call)
        }
        return { response, model, providerId }
      } finally {
        // Runs after success and failure alike. Without it a queued call that fails would block
        // those waiting behind it.
        release()
      }
    })
  }

  /**
   * For the chat, whose user waits for it. Resolves when the answer begins. A failure on the way reaches the reader; no other
   * provider is tried then.
   */
  streamChatCompletion(request: CompletionRequest): Promise<StreamedCompletion> {
    const { signal, stream_options } = request
    return this.#tryProviders(request, 'attempt', async (provider, extras) => {
      const { model, providerId } = provider
      const client = await provider.client()
      const release = await this.waitForTurn(provider, signal, true)
      const record = this.#dependencies.creditTracker.beginCall()
      try {
        const body = { ...commonBody(request, provider, extras), stream: true as const, stream_options }
        this.#logShipping(provider, body)
        const stream = new AnswerStream(await client.chat.completions.create(body, { signal }), {
          signal,
          silenceTimeoutMs: this.#dependencies.silenceTimeoutMs,
          tellsItsEnd: this.#tellTheirEnd.has(nameOf(provider)),
          // The turn outlives this method: it is held while the answer streams and given back
          // here. Usage is known only at this point too. A stream that told its end marks the
          // provider and model, and later streams from them are created with tellsItsEnd set.
          onEnd: ({ usage, isTold }) => {
            release()
            if (isTold) this.#tellTheirEnd.add(nameOf(provider))
            recordUsage(record, request, provider, usage)
          },
        })
        return { stream, model, providerId }
      } catch (error) {
        // Covers only failures before the stream is handed over; after that onEnd gives the turn
        // back. A finally would be wrong here, since it would end the turn while the answer is
        // still arriving.
        release()
        throw error
      }
    })
  }

  /** Also for those who call a model by themselves. The next one waits until the returned function is called. */
  async waitForTurn(
    { providerId, model }: Pick<ProviderClient, 'providerId' | 'model'>,
    signal?: AbortSignal,
    isForUser = false,
  ): Promise<() => void> {
    // Calls outside the queue get a function that does nothing, so callers can release without
    // asking which case they are in.
    const isQueued = usesOllamaCallChain(providerId, model)
    return isQueued ? this.#ollamaCalls.serializeOllamaCall(signal, isForUser) : () => {}
  }

  /** Each provider gets one try. */
  async #tryProviders<Answer>(request: CompletionRequest, attemptName: string, call: Call<Answer>): Promise<Answer> {
    const { providerManager, creditTracker, log } = this.#dependencies
    // Checked once, before the first provider. Moving on to another provider doesn't check again.
    const budget = creditTracker.checkBudget(request.agentId, request.model)
    if (!budget.withinBudget) throw new BudgetExceededError(budget.reason, budget.spentUsd, budget.limitUsd)

    const tried = new Set<string>()
    let failure: ProviderErrorInfo | undefined
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
      // Skipping those already tried is what keeps a provider from being asked twice, even if its
      // failure was never reported to the manager.
      const found = providerManager.getClient(request.model, { skip: tried })
      if (!found) break
      const { providerId } = found
      tried.add(providerId)
      const model = isY4Model(found.model) ? routeY4(request.messages) : found.model
      log(
        `[providers] ${attemptName} ${attempt}: provider=${providerId} model=${model} (from ${found.model}) ` +
          `tools=${describeTools(request.tools)}`,
      )
      // Taken before the call and asked after it, so that the outcome of a call begun under one
      // account isn't booked against another that has replaced it meanwhile.
      const isSameAccount = providerManager.follow(providerId)
      try {
        const answer = await this.#callWithoutRefused({ ...found, model }, request, call)
        if (isSameAccount()) providerManager.reportSuccess(providerId)
        return answer
      } catch (error) {
        // Must come first: a cancelled request says nothing about the provider, so it neither
        // marks it as failing nor starts another one.
        if (request.signal?.aborted) throw error
        // Returns only if the loop may go on; for failures that another provider shouldn't take
        // over it throws, which ends the loop.
        failure = this.#handleProviderFailure(error, providerId, model, isSameAccount())
      }
    }
    // Reached when no provider is left or the attempts are used up. The manager's diagnosis wins,
    // except that server errors are never reported to it: if it finds nothing wrong and the last
    // failure was a server error, that error is described instead.
    const { kind, message } = providerManager.diagnoseUnavailable(request.model)
    if (kind !== 'none' || failure?.kind !== 'server_error') throw new ModelUnavailableError(message)
    throw new ModelUnavailableError(describeProviderError(failure, this.#endpointName(failure.providerId)))
  }

  /** A refused request costs nothing, so the same provider is asked again without what it refuses. */
  async #callWithoutRefused<Answer>(provider: ProviderClient, wanted: Extras, call: Call<Answer>): Promise<Answer> {
    const { tools, temperature } = wanted
    const model = nameOf(provider)
    const refused = this.#refused.get(model) ?? new Set()
    // A key exists here only if the extra is wanted and not known to be refused; spreading false,
    // undefined or 0 adds nothing. Temperature is compared with undefined because 0 is a valid
    // value.
    const extras = {
      ...(tools?.length && takesTools(provider) && !refused.has('tools') && { tools }),
      ...(temperature !== undefined && !refused.has('temperature') && { temperature }),
    }
    try {
      return await call(provider, extras)
    } catch (error) {
      const extra = refusedExtra(error)
      // Only an extra that was handed to the call is worth dropping. This also ends the recursion:
      // each repeat has at least one extra fewer, so with tools and temperature refused one after
      // the other there are three calls at most.
      if (!extra || !(extra in extras)) throw error
      this.#refused.set(model, refused.add(extra))
      this.#dependencies.log(`[providers] ${model} refuses ${extra}`)
      return this.#callWithoutRefused(provider, wanted, call)
    }
  }

  /** The user knows their own endpoints by the names that they gave them. */
  #endpointName(providerId: string): string | undefined {
    const provider = this.#dependencies.providerManager.listProviders().find(({ id }) => id === providerId)
    return isCustomEndpoint(providerId) ? provider?.name : undefined
  }

  /** Returns when another provider may do better. */
  #handleProviderFailure(error: unknown, providerId: string, model: string, isSameAccount: boolean): ProviderErrorInfo {
    const { providerManager, log } = this.#dependencies
    const info = classifyProviderError(error, providerId, model)
    const failure = new ProviderError(info, this.#endpointName(providerId))
    log(`[providers] ${providerId} → ${info.kind}`)
    // Started before the throws below, so that it also happens for a local call, and not awaited,
    // so that the failure isn't held up.
    if (info.kind === 'offline' && providerId === OLLAMA_PROVIDER_ID) this.#reviveOllama()
    if (info.kind === 'unknown') throw error // its status may tell the caller what to leave out
    // A local call isn't handed to another provider, and its failure isn't reported to the
    // manager.
    if (isLocalCall(providerId, model)) throw failure

    switch (info.kind) {
      case 'rate_limited':
        if (isSameAccount) providerManager.reportRateLimit(providerId, { ...info, model })
        break
      case 'offline':
        // Reported without regard to the account, since being unreachable doesn't depend on who is
        // signed in.
        providerManager.reportOffline(providerId, { ...info, model })
        break
      case 'auth_failed':
        if (providerId === OLLAMA_PROVIDER_ID) throw failure
        // A 401 is reported as being for all models; with another status, such as 403, isForAll is
        // false.
        if (isSameAccount) providerManager.reportAuthFailed(providerId, { isForAll: info.status === 401 })
        break
      // Nothing is reported, so the provider is passed over for this request only.
      case 'server_error':
        break
      case 'subscription_required':
      case 'model_not_found':
        throw failure
    }
    return info
  }

  /** Nobody waits for the daemon; the next call finds it running. */
  async #reviveOllama() {
    const { providerManager, ollamaDaemon, log } = this.#dependencies
    try {
      if (!(await ollamaDaemon.ensureOllamaDaemon())) return
      providerManager.reportSuccess(OLLAMA_PROVIDER_ID)
      log('[providers] Ollama daemon restarted, cleared offline flag')
    } catch (error) {
      log(`[providers] Ollama daemon not restarted: ${errorMessage(error)}`)
    }
  }

  #logShipping({ providerId, model }: ProviderClient, { messages, tools }: ReturnType<typeof commonBody>) {
    const { log } = this.#dependencies
    // One count per message, without the zeros: counts of 0, 2, 0 and 1 become [2, 1], logged as
    // two multimodal messages with three image blocks.
    const images = messages.map(countUserImages).filter((count) => count > 0)
    log(
      `[providers] shipping request: provider=${providerId} model=${model} messages=${messages.length} ` +
        `multimodalUserMessages=${images.length} imageBlocks=${images.reduce((sum, count) => sum + count, 0)} ` +
        `tools=${tools?.length ?? 0}`,
    )
    log(`[DEBUG-TOOLS] provider=${providerId} model=${model}`)
    log(`[DEBUG-TOOLS] count=${tools?.length ?? 0}`)
    log(`[DEBUG-TOOLS] names=${tools?.map((tool) => tool.function.name).join(', ') ?? ''}`)
  }
}

/** Some services refuse a request with the status of a success, and write the real one beside the reason. */
function refusalIn(response: unknown): Error {
  const error = isRecord(response) && response['error']
  if (!isRecord(error) || !isText(error['message'])) return new Error(NO_ANSWER_TEXT)
  // The code goes where the client library's own errors carry their status, so both kinds can be
  // classified alike.
  return Object.assign(new Error(error['message']), { status: error['code'] })
}

/** Some services leave out what kind of call it is, or send a record in place of the arguments' text. */
function putInForm(call: ChatCompletionMessageToolCall) {
  // Custom tool calls have no function and are left alone.
  if (!('function' in call)) return
  const { arguments: args } = call.function
  Object.assign(call, { type: 'function' })
  // A record { a: 1 } becomes the text {"a":1}, and missing arguments become {}, so readers can
  // always parse a text.
  if (!isText(args)) call.function.arguments = JSON.stringify(args ?? {})
}

function recordUsage(
  record: ReturnType<CreditTracker['beginCall']>,
  request: CompletionRequest,
  { model, providerId }: ProviderClient,
  usage?: CompletionUsage,
) {
  // Without reported usage nothing is recorded and onCost isn't called.
  if (!usage) return
  const costUsd = record({
    feature: request.feature ?? 'chat',
    model,
    priceListName: nameInPriceList(model),
    providerId,
    inputTokens: usage.prompt_tokens,
    outputTokens: usage.completion_tokens,
    cachedTokens: usage.prompt_tokens_details?.cached_tokens,
    agentId: request.agentId,
    taskKey: request.taskKey,
  })
  request.onCost?.(costUsd)
}

function commonBody({ messages }: CompletionRequest, { model, providerId }: ProviderClient, { tools }: Extras) {
  // Needed only for Ollama, which otherwise loads a model with its own default context length and
  // cuts longer prompts to fit.
  const { contextWindow } = getModelCapabilities(model)
  return {
    model,
    messages: messages.map((message) => withWantedFields(withWholeEmojis(message), model)),
    ...(providerId === OLLAMA_PROVIDER_ID && { think: false, num_ctx: contextWindow }),
    ...(tools?.length && { tools: tools.map((tool) => acceptedTool(tool, model)) }),
  }
}

/** Services that the user adds have models that nobody here has heard of, and most of those take tools. */
function takesTools({ model, providerId }: ProviderClient): boolean {
  // For a known model its capabilities decide, whichever provider serves it. An unknown one gets
  // tools only at a custom endpoint.
  return isKnownModel(model) ? getModelCapabilities(model).supportsTools : isCustomEndpoint(providerId)
}

function nameOf({ providerId, model }: ProviderClient): string {
  // Provider and model together, since the same model may refuse different things at different
  // services.
  return `${providerId} ${model}`
}

function routeY4(messages: ChatCompletionMessageParam[]): string {
  const lastMessage = messages.findLast(({ role }) => role === 'user')
  // The text comes from the last user message alone, even if assistant or tool messages follow it,
  // but an image in any earlier user message counts as well.
  return resolveY4Model(
    textOf(lastMessage),
    messages.some((message) => countUserImages(message) > 0),
  )
}

function textOf(message: ChatCompletionMessageParam | undefined): string {
  const content = message?.content ?? ''
  if (typeof content === 'string') return content
  // Parts other than text are dropped: "Look", an image and "here" give "Look here".
  return content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join(' ')
}

function countUserImages({ role, content }: ChatCompletionMessageParam): number {
  return role === 'user' && Array.isArray(content) ? content.filter(({ type }) => type === 'image_url').length : 0
}

function describeTools(tools: CompletionRequest['tools'] = []): string {
  // Tools without a function have no name here but still count in the total: two tools, one of
  // them a function called read, give "2 [read]".
  const names = tools.flatMap((tool) => tool.function?.name ?? [])
  return names.length > 0 ? `${tools.length} [${names.join(', ')}]` : `${tools.length}`
}
