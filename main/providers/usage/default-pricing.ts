/*
 * Holds the prices that apply when the user's file is missing or faulty, and the base over which a
 * sound one is laid. A model row from the file replaces the row here whole, and so do its patterns
 * and its fallback. Ids must match exactly, so the Claude rows have the full stop that
 * nameInPriceList produces.
 */
import type { PricingConfig } from './model-pricing.ts'

const OPENAI = 'openai.com/api/pricing'
const GOOGLE = 'ai.google.dev/pricing'
const ANTHROPIC = 'anthropic.com/pricing'

/**
 * A row without `cached` gets a quarter of its input price: 0.3125 for gemini-2.5-pro.
 */
export const DEFAULT_PRICING: PricingConfig = {
  version: '2026-04-21',
  currency: 'USD',
  unit: 'per_million_tokens',
  models: {
    'gpt-5.4': { input: 10, output: 30, cached: 2.5, source: OPENAI },
    'gpt-5.4-mini': { input: 0.4, output: 1.6, cached: 0.1, source: OPENAI },
    'gpt-5.4-nano': { input: 0.1, output: 0.4, cached: 0.025, source: OPENAI },
    'gpt-4o': { input: 2.5, output: 10, cached: 1.25, source: OPENAI },
    'gpt-4o-mini': { input: 0.15, output: 0.6, cached: 0.075, source: OPENAI },
    'gemini-2.5-flash': { input: 0.15, output: 0.6, source: GOOGLE },
    'gemini-2.5-pro': { input: 1.25, output: 5, source: GOOGLE },
    'claude-opus-4.6': { input: 15, output: 75, cached: 1.5, source: ANTHROPIC },
    'claude-sonnet-4.6': { input: 3, output: 15, cached: 0.3, source: ANTHROPIC },
    'claude-haiku-4.5': { input: 0.8, output: 4, cached: 0.08, source: ANTHROPIC },
  },
  zero_cost_patterns: [':cloud$', '-cloud$', '^tarvio-y4$', '^gpt-oss:'],
  fallback: { input: 0.4, output: 1.6, cached: 0.1 },
}
