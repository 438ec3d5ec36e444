/** The marks of models, their vendors and the coding CLIs, wherever a page names them. */
export { ClaudeBadge, CliSourceBadges, CodexBadge, GeminiBadge } from './cli-source-badges.tsx'
export {
  ApiProviderLogo,
  apiProviderMark,
  brandMark,
  LocalModelFallbackIcon,
  LocalModelLogo,
  localModelMark,
  ModelLogo,
  modelMark,
} from './model-logos.tsx'
export { TarvioLogoMark } from './tarvio-logo-mark.tsx'
export {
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
  OllamaLogoMark,
  OpenAILogoMark,
  QwenLogoMark,
} from './vendor-marks.tsx'
