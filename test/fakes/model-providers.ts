/** A provider registry and a ledger as the app has them, with their files in a test's folder. */
import { join } from 'node:path'
import { JsonRecordFile } from '../../main/files/json-record-file.ts'
import type { ProviderEntry } from '../../main/providers/provider-entry.ts'
import { ProviderManager } from '../../main/providers/provider-manager.ts'
import { CreditTracker } from '../../main/providers/usage/credit-tracker.ts'
import { ModelPricing } from '../../main/providers/usage/model-pricing.ts'
import { FakeSystem } from './desktop-shell.ts'

/**
 * Wires the app's own provider and credit classes to files in a folder that the caller names, and
 * fills in provider entries. What a test leaves out gets a quiet default: the system clock, a log
 * that drops its lines, nobody signed in to Ollama. Nothing is shared between two calls except
 * what lies in the same folder.
 */
type Options = { now?: () => number; log?: (line: string) => void }
type ProviderOptions = Options & { isOllamaSignedIn?: () => boolean }

export function createProviderManager(
  folder: string,
  { now = Date.now, log = () => {}, isOllamaSignedIn = () => false }: ProviderOptions = {},
) {
  return new ProviderManager({
    preferences: new JsonRecordFile({ locate: () => join(folder, 'preferences.json'), log }),
    secrets: new FakeSystem().secrets,
    isOllamaSignedIn,
    environment: {},
    now,
    log,
  })
}

/** An account that nothing has gone wrong with yet. */
export function providerEntry(
  entry: Pick<ProviderEntry, 'id' | 'baseURL' | 'models'> & Partial<ProviderEntry>,
): ProviderEntry {
  const untried = { isActive: true, rateLimited: false, failCount: 0 }
  // The order decides: `entry` is spread last, so a given `failCount: 3` replaces the 0 of
  // `untried`, and a given `name` replaces the id.
  return { name: entry.id, type: 'openai-key', priority: 1, apiKey: 'key', ...untried, ...entry }
}

export function createCreditTracker(
  folder: string,
  {
    now = Date.now,
    log = () => {},
    isCustomApiModel = () => false,
    locateFile = () => join(folder, 'usage.json'),
  }: Options & { isCustomApiModel?: (model: string) => boolean; locateFile?: () => string } = {},
) {
  // `locateFile` moves only the ledger; the prices stay in `folder`.
  return new CreditTracker({
    locateFile,
    pricing: new ModelPricing({ locateFile: () => join(folder, 'pricing-config.json'), log }),
    isCustomApiModel,
    now,
    log,
  })
}
