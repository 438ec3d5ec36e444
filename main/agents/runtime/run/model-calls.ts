/** The model calls of agents: each goes to the service that its model belongs to, within the budget, and into the ledger. */
import { setTimeout as delay } from 'node:timers/promises'
import type { StreamFn } from '@earendil-works/pi-agent-core'
import type { AssistantMessage, Model } from '@earendil-works/pi-ai'
import type { ChatCompletionFunctionTool } from 'openai/resources/chat/completions'
import { getModelCapabilities, isKnownModel } from '../../../../window-bridge/models/model-capabilities.ts'
import { runsInOllama } from '../../../../window-bridge/models/model-ids.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { withWantedFields } from '../../../model-text/wanted-fields.ts'
import {
  buildAgentLoopModel,
  getModelProviderFamily,
  missingProviderKeyMessage,
} from '../../../providers/agent-models.ts'
import { OLLAMA_PLACEHOLDER_KEY } from '../../../providers/builtin-providers.ts'
import { isSendableKey } from '../../../providers/chat-client.ts'
import { acceptedTool } from '../../../providers/completions/accepted-tools.ts'
import type { CompletionTransport } from '../../../providers/completions/completion-transport.ts'
import { ollamaFetch } from '../../../providers/ollama/ollama-fetch.ts'
import { OLLAMA_PROVIDER_ID } from '../../../providers/provider-entry.ts'
import { classifyProviderError, refusedExtra } from '../../../providers/provider-errors.ts'
import { providerFetch } from '../../../providers/provider-fetch.ts'
import type { ProviderManager } from '../../../providers/provider-manager.ts'
import { BudgetExceededError } from '../../../providers/usage/budget.ts'
import type { CreditTracker, UsageRecordInput } from '../../../providers/usage/credit-tracker.ts'
import { nameInPriceList } from '../../../providers/usage/model-pricing.ts'
import type { AgentRun } from './agent-run.ts'

/** A service that is overloaded for a moment does not end a run. */
const MAX_RETRIES = 2
/** What only OpenAI's own service is sure to know. */
const PLAIN_REQUESTS = { supportsStore: false, supportsDeveloperRole: false, supportsStrictMode: false }
/** The client library would read them there, and send them to every service. */
const NOTHING_FROM_ENVIRONMENT = { 'OpenAI-Organization': null, 'OpenAI-Project': null }

export type LoopModel = Model<'openai-completions'>
type LoopRequest = {
  messages: { role: string }[]
  tools?: ChatCompletionFunctionTool[]
  max_tokens?: number
  max_completion_tokens?: number
}
type Endpoint = { model: LoopModel; providerId: string; getApiKey: () => string }

type Dependencies = {
  providerManager: Pick<
    ProviderManager,
    | 'findOwnEndpoint'
    | 'getApiKeyForType'
    | 'listProviders'
    | 'diagnoseUnavailable'
    | 'getPauseMs'
    | 'follow'
    | 'reportOffline'
    | 'reportAuthFailed'
  >
  creditTracker: Pick<CreditTracker, 'checkBudget' | 'beginCall'>
  completionTransport: Pick<CompletionTransport, 'waitForTurn'>
}

export class ModelCalls {
  readonly #dependencies: Dependencies
  /** The models at the user's endpoints that say when an answer is complete, for this run of the app. Some never do. */
  readonly #tellTheirEnd = new Set<string>()
  /** The models that have refused all tools, for this run of the app. */
  readonly #refuseTools = new Set<string>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Tells the user which key is missing, or why it can't be used now; empty when all is well. */
  getCredentialsError(model: string): string {
    const { providerManager } = this.#dependencies
    if (providerManager.findOwnEndpoint(model)) return ''
    if (providerManager.getApiKeyForType(getModelProviderFamily(model))) return ''
    const message = missingProviderKeyMessage(model)
    return message && (this.#explainUnusableKey(model) ?? message)
  }

  /** No key is given out while its service can't be reached, or refuses it. */
  #explainUnusableKey(model: string): string | null {
    const { providerManager } = this.#dependencies
    const accountId = `user-${getModelProviderFamily(model)}`
    const account = providerManager.listProviders().find(({ id, isActive }) => isActive && id === accountId)
    // The service may have newer models than it was listed with.
    const served = account?.models[0]
    return served ? providerManager.diagnoseUnavailable(served).message : null
  }

  /** Any small question of the app may have met a limit that is over in a moment. No run is lost for that. */
  async waitOutPause(model: string, signal: AbortSignal): Promise<void> {
    const { providerId } = this.#locate(model)
    const getPauseMs = () => this.#dependencies.providerManager.getPauseMs(providerId, model)
    for (let pauseMs = getPauseMs(); pauseMs > 0; pauseMs = getPauseMs()) await delay(pauseMs, undefined, { signal })
  }

  /** Services that the user adds have models that nobody here has heard of, and most of those take tools. */
  takesTools(model: string): boolean {
    if (this.#refuseTools.has(model)) return false
    if (isKnownModel(model)) return getModelCapabilities(model).supportsTools
    return this.#dependencies.providerManager.findOwnEndpoint(model) !== null
  }

  getLoopModel(model: string): LoopModel {
    return this.#locate(model).model
  }

  /** Fails where the call may not be made. */
  forRun(run: AgentRun, agent: { id: string; model: string }): StreamFn {
    return async (_model, context, options) => {
      run.signal.throwIfAborted()
      const { creditTracker, completionTransport, providerManager } = this.#dependencies
      const budget = creditTracker.checkBudget(agent.id, agent.model)
      if (!budget.withinBudget) throw new BudgetExceededError(budget.reason, budget.spentUsd, budget.limitUsd)
      const { model, providerId, getApiKey } = this.#locate(agent.model)
      await this.waitOutPause(agent.model, run.signal)
      const apiKey = getApiKey()
      const isSameAccount = providerManager.follow(providerId)
      if (!isSendableKey(apiKey)) {
        throw new Error(this.#explainUnusableKey(agent.model) ?? '401: there is no API key that can be sent')
      }

      const { streamSimple } = await import('@earendil-works/pi-ai/api/openai-completions')
      const provider = { providerId, model: model.id }
      const endTurn = await completionTransport.waitForTurn(provider, run.signal, run.isUserChatReply)
      const send = providerId === OLLAMA_PROVIDER_ID ? ollamaFetch : fetch
      const record = creditTracker.beginCall()
      let status: number | undefined
      try {
        const answer = streamSimple(model, context, {
          ...options,
          apiKey,
          maxRetries: MAX_RETRIES,
          identity: { attribution: null },
          headers: NOTHING_FROM_ENVIRONMENT,
          fetch: (address, request) => providerFetch(address, request, send),
          onPayload: (payload) => acceptable(payload, model.id),
          onResponse: (response) => {
            status = response.status
          },
        })
        void answer.result().then((message) => {
          endTurn()
          if (message.rawStopReason) this.#tellTheirEnd.add(`${providerId} ${model.id}`)
          const usage = describeUsage(agent.id, providerId, message)
          if (usage) record(usage)
          if (message.stopReason !== 'error') return
          if (refusedExtra({ status, message: message.errorMessage }) === 'tools') this.#refuseTools.add(agent.model)
          if (isSameAccount()) this.#noteFailure(providerId, model.id, status, message.errorMessage)
        })
        return answer
      } catch (error) {
        endTurn()
        throw error
      }
    }
  }

  /** What every other call would meet too. The app asks nobody with a key that is refused, until there is a new one. */
  #noteFailure(providerId: string, model: string, status: number | undefined, message = '') {
    const { providerManager } = this.#dependencies
    if (providerId === OLLAMA_PROVIDER_ID) return
    if (status === 401) providerManager.reportAuthFailed(providerId)
    const failure = classifyProviderError({ status, message }, providerId, model)
    // Once for a whole team: those who wait for the end of it would wait on with each report.
    const isKnown = providerManager.getPauseMs(providerId, model) > 0
    if (failure.kind === 'offline' && !isKnown) providerManager.reportOffline(providerId, { ...failure, model })
  }

  #locate(modelId: string): Endpoint {
    const { providerManager } = this.#dependencies
    const own = providerManager.findOwnEndpoint(modelId)
    const described = buildAgentLoopModel(own?.model ?? modelId)
    const model: LoopModel = { ...described, input: [...described.input] }
    if (own) {
      const { id, baseURL, apiKey } = own.entry
      const compat = { ...PLAIN_REQUESTS, supportsFinishReason: this.#tellTheirEnd.has(`${id} ${own.model}`) }
      const place = { id: own.model, name: own.model, provider: 'custom', baseUrl: baseURL, compat }
      return { model: { ...model, ...place }, providerId: id, getApiKey: () => apiKey }
    }
    if (runsInOllama(model.id)) {
      return {
        model: { ...model, compat: PLAIN_REQUESTS },
        providerId: OLLAMA_PROVIDER_ID,
        getApiKey: () => OLLAMA_PLACEHOLDER_KEY,
      }
    }
    const family = getModelProviderFamily(model.id)
    return {
      model: family === 'openai' ? model : { ...model, compat: PLAIN_REQUESTS },
      providerId: `user-${family}`,
      getApiKey: () => providerManager.getApiKeyForType(family),
    }
  }
}

/** null when the service has told nothing of it. */
function describeUsage(
  agentId: string,
  providerId: string,
  { model, usage }: AssistantMessage,
): UsageRecordInput | null {
  const inputTokens = usage.input + usage.cacheRead + usage.cacheWrite
  if (inputTokens + usage.output === 0) return null
  return {
    feature: 'agent',
    model,
    priceListName: nameInPriceList(model),
    providerId,
    inputTokens,
    outputTokens: usage.output,
    cachedTokens: usage.cacheRead,
    agentId,
  }
}

/** The loop knows one limit for all answers, and some services refuse what is above theirs. */
function acceptable(payload: unknown, model: string): unknown {
  if (!isRecord(payload)) return payload
  const { max_tokens: _, max_completion_tokens: __, ...request } = payload as LoopRequest
  return {
    ...request,
    messages: request.messages.map((message) => withWantedFields(message, model)),
    ...(request.tools && { tools: request.tools.map((tool) => acceptedTool(tool, model)) }),
  }
}
