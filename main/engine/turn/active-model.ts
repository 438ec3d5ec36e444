/** Decides which model answers a turn. */
import { getModelCapabilities } from '../../../window-bridge/models/model-capabilities.ts'
import type { Result } from '../../../window-bridge/result.ts'
import { NO_PROVIDER_TEXT } from '../../providers/failure-texts.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'

/** Takes the turns with pictures of models that cannot see. */
const VISION_ROUTE_MODEL = 'gemma4:31b-cloud'

/** Served by programs of the user, not by an API. */
const CLI_MODELS = ['claude-code', 'codex', 'gemini-cli']

export type ModelSource = Pick<ProviderManager, 'getClient' | 'getDefaultModel' | 'diagnoseUnavailable'>

export function chooseActiveModel(
  providers: ModelSource,
  chosen: string | null,
  hasImages: boolean,
): Result<{ model: string }> {
  const cannotSee = chosen && !CLI_MODELS.includes(chosen) && !getModelCapabilities(chosen).supportsVision
  // Without that model the turn goes on with its words alone.
  if (hasImages && cannotSee && providers.getClient(VISION_ROUTE_MODEL)) {
    return { ok: true, model: VISION_ROUTE_MODEL }
  }
  const model = chosen || providers.getDefaultModel()
  if (!model) return { ok: false, error: NO_PROVIDER_TEXT }
  const isServed = model === 'claude-code' || model === 'codex' || providers.getClient(model)
  return isServed ? { ok: true, model } : { ok: false, error: providers.diagnoseUnavailable(model).message }
}
