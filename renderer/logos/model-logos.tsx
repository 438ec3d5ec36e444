import type { ComponentType } from 'react'
import { icons } from '../kit/index.ts'
import {
  ClaudeLogoMark,
  DeepSeekLogoMark,
  GeminiLogoMark,
  GemmaLogoMark,
  GLMLogoMark,
  KimiLogoMark,
  type MarkProps,
  MetaLogoMark,
  MicrosoftLogoMark,
  MiniMaxLogoMark,
  MistralLogoMark,
  NvidiaLogoMark,
  OpenAILogoMark,
  QwenLogoMark,
} from './vendor-marks.tsx'
import { type Vendor, vendorOfBrand, vendorOfLocalModel, vendorOfModel, vendorOfProvider } from './vendors.ts'

const MARKS = {
  claude: ClaudeLogoMark,
  openai: OpenAILogoMark,
  gemini: GeminiLogoMark,
  qwen: QwenLogoMark,
  minimax: MiniMaxLogoMark,
  gemma: GemmaLogoMark,
  glm: GLMLogoMark,
  kimi: KimiLogoMark,
  meta: MetaLogoMark,
  mistral: MistralLogoMark,
  deepseek: DeepSeekLogoMark,
  microsoft: MicrosoftLogoMark,
  nvidia: NvidiaLogoMark,
}

/** Stands for local models, and for those of vendors without a mark here. */
export function LocalModelFallbackIcon({ size = 13 }: { size?: number }) {
  return <icons.model size={size} />
}

export function ModelLogo({ modelId, size }: { modelId?: string | null; size?: number }) {
  const Mark = modelMark(modelId ?? '')
  return <Mark size={size} />
}

/** Of a model that Ollama has on this computer. */
export function LocalModelLogo({ modelName, size }: { modelName: string; size?: number }) {
  const Mark = localModelMark(modelName)
  return <Mark size={size} />
}

/** Of the company to which a key of the user belongs. */
export function ApiProviderLogo({ providerId, size }: { providerId: string; size?: number }) {
  const Mark = apiProviderMark(providerId)
  return <Mark size={size} />
}

/** These are for what takes a drawing, such as the rows of menus. */
export const modelMark = (modelId: string) => markOf(vendorOfModel(modelId))
export const brandMark = (brand: string) => markOf(vendorOfBrand(brand))
export const localModelMark = (modelName: string) => markOf(vendorOfLocalModel(modelName))
export const apiProviderMark = (providerId: string) => markOf(vendorOfProvider(providerId))

function markOf(vendor: Vendor | undefined): ComponentType<MarkProps> {
  return vendor ? MARKS[vendor] : LocalModelFallbackIcon
}
