/** The marks of models, their vendors and the coding CLIs, wherever a page names them. */
export { ClaudeBadge, CliSourceBadges, CodexBadge, GeminiBadge } from './cli-source-badges.tsx'
export {
  ApiProviderLogo,
  apiProviderMark,
  LocalModelFallbackIcon,
  LocalModelLogo,
  localModelMark,
  ModelLogo,
} from './model-logos.tsx'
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
