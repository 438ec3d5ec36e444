/*
 * Tests the model's id in lower case against known families; the first match decides.
 */
import { ClaudeLogoMark, GeminiLogoMark, ModelLogo, OpenAILogoMark } from '../../../logos/index.ts'

/** The vendor's mark beside the name of an agent's model. */
export function ModelGlyph({ model, size }: { model: string | undefined; size: number }) {
  const id = (model ?? '').toLowerCase()
  // The caret binds to claude alone; the other names may stand anywhere.
  if (/^claude|opus|sonnet|haiku/.test(id)) return <ClaudeLogoMark size={size} />
  if (id.includes('gemini')) return <GeminiLogoMark size={size} />
  if (/^(gpt|o1|o3)|^codex$|gpt-/.test(id)) return <OpenAILogoMark size={size} />
  return <ModelLogo modelId={model ?? null} size={size} />
}
