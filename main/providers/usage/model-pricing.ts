/** What a million tokens of a model cost, by a built-in table that the user may extend or correct in a file. */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { DEFAULT_PRICING } from './default-pricing.ts'

/** US dollars per million tokens. Without a price of their own, cached input tokens cost a quarter of the others. */
type ListedPrice = { input: number; output: number; cached?: number; source?: string }
export type ModelPrice = { input: number; output: number; cached: number }

export type PricingConfig = {
  version: string
  currency: string
  unit: 'per_million_tokens'
  models: Record<string, ListedPrice>
  /** Regular expressions for the ids of models that cost nothing. */
  zero_cost_patterns: string[]
  /** For models without a row. */
  fallback: ListedPrice
}

type Dependencies = {
  /** `pricing-config.json` of the device; all of it is optional. */
  locateFile: () => string
  log: (message: string) => void
}

export class ModelPricing {
  readonly #dependencies: Dependencies
  #loaded: { config: PricingConfig; zeroCostPatterns: RegExp[] } | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Reads the file once for the life of the process. A faulty one is reported, and the built-in table holds. */
  loadPricingConfig(): PricingConfig {
    return this.#load().config
  }

  /** Ids are compared as they are. The row of the model's other name counts when the id has none. */
  getModelPricing(model: string, otherName = model): ModelPrice {
    const { config, zeroCostPatterns } = this.#load()
    if (zeroCostPatterns.some((pattern) => pattern.test(model))) return { input: 0, output: 0, cached: 0 }
    const listed = [model, otherName].find((name) => Object.hasOwn(config.models, name))
    const { input, output, cached } = (listed && config.models[listed]) || config.fallback
    return { input, output, cached: typeof cached === 'number' ? cached : input / 4 }
  }

  #load() {
    if (!this.#loaded) {
      const config = this.#readConfig()
      this.#loaded = {
        config,
        zeroCostPatterns: config.zero_cost_patterns.filter(isText).flatMap((text) => this.#compile(text)),
      }
    }
    return this.#loaded
  }

  #readConfig(): PricingConfig {
    const file = readJsonFile(this.#dependencies.locateFile())
    if (!file.ok && file.reason === 'missing') return DEFAULT_PRICING
    try {
      if (!file.ok) throw new Error(file.error)
      return validatePricingConfig(withDefaults(file.value))
    } catch (error) {
      this.#dependencies.log(`[pricing] Failed to load pricing-config.json: ${errorMessage(error)}`)
      return DEFAULT_PRICING
    }
  }

  #compile(pattern: string): RegExp[] {
    try {
      return [new RegExp(pattern)]
    } catch (error) {
      this.#dependencies.log(`[pricing] a zero-cost pattern is left out: ${errorMessage(error)}`)
      return []
    }
  }
}

/** Without the company that stands before a "/", and Claude's versions with a full stop and without their date. */
export function nameInPriceList(model: string): string {
  return model.slice(model.lastIndexOf('/') + 1).replace(/^(claude-[a-z]+-\d+)[-.](\d{1,2})(-\d{8})?$/, '$1.$2')
}

function withDefaults(override: unknown): unknown {
  if (!isRecord(override)) return override
  const { models = {} } = override
  return {
    ...DEFAULT_PRICING,
    ...override,
    models: isRecord(models) ? { ...DEFAULT_PRICING.models, ...models } : models,
  }
}

/** Throws at the first fault. */
export function validatePricingConfig(value: unknown): PricingConfig {
  check(isRecord(value), 'not an object')
  const { version, unit, models, zero_cost_patterns: patterns, fallback } = value
  check(isText(version) && version !== '', 'missing version')
  check(unit === 'per_million_tokens', 'unit must be per_million_tokens')
  check(isRecord(models), 'models must be an object')
  check(Array.isArray(patterns), 'zero_cost_patterns must be an array')
  check(hasPrices(fallback), 'fallback must have input and output numbers')
  for (const [id, price] of Object.entries(models)) {
    check(isRecord(price), `model ${id} must be an object`)
    check(hasPrices(price), `model ${id} must have numeric input and output`)
  }
  return value as PricingConfig
}

function check(holds: boolean, fault: string): asserts holds {
  if (!holds) throw new Error(`pricing-config: ${fault}`)
}

function hasPrices(price: unknown): boolean {
  return isRecord(price) && Number.isFinite(price['input']) && Number.isFinite(price['output'])
}
