import { icons } from '../kit/index.ts'
import {
  ClaudeLogoMark,
  DeepSeekLogoMark,
  GeminiLogoMark,
  GemmaLogoMark,
  GLMLogoMark,
  KimiLogoMark,
  MetaLogoMark,
  MicrosoftLogoMark,
  MiniMaxLogoMark,
  MistralLogoMark,
  NvidiaLogoMark,
  OpenAILogoMark,
  QwenLogoMark,
} from './vendor-marks.tsx'
import { type Vendor, vendorOfLocalModel, vendorOfModel, vendorOfProvider } from './vendors.ts'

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
  return <VendorLogo vendor={vendorOfModel(modelId ?? '')} size={size} />
}

/** Of a model that Ollama has on this computer. */
export function LocalModelLogo({ modelName, size }: { modelName: string; size?: number }) {
  return <VendorLogo vendor={vendorOfLocalModel(modelName)} size={size} />
}

/** Of the company to which a key of the user belongs. */
export function ApiProviderLogo({ providerId, size }: { providerId: string; size?: number }) {
  return <VendorLogo vendor={vendorOfProvider(providerId)} size={size} />
}

function VendorLogo({ vendor, size = 13 }: { vendor: Vendor | undefined; size: number | undefined }) {
  const Mark = vendor ? MARKS[vendor] : LocalModelFallbackIcon
  return <Mark size={size} />
}
