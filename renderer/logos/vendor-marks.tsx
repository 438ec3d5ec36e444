/** The marks of the companies whose models and programs Tarvio works with. */
import claude from '@lobehub/icons-static-svg/icons/claude.svg'
import deepseek from '@lobehub/icons-static-svg/icons/deepseek-color.svg'
import gemini from '@lobehub/icons-static-svg/icons/gemini.svg'
import meta from '@lobehub/icons-static-svg/icons/meta-color.svg'
import minimax from '@lobehub/icons-static-svg/icons/minimax-color.svg'
import mistral from '@lobehub/icons-static-svg/icons/mistral-color.svg'
import ollama from '@lobehub/icons-static-svg/icons/ollama.svg'
import openai from '@lobehub/icons-static-svg/icons/openai.svg'
import qwen from '@lobehub/icons-static-svg/icons/qwen.svg'
import type { ReactNode } from 'react'
import { Logo } from '../kit/index.ts'
import './marks.css'

/** `muted` marks show without their colours; only Gemini's and Microsoft's can. */
export type MarkProps = { size?: number; muted?: boolean }

/**
 * The first argument is both the label that is read out and the `data-vendor` value, so a new
 * spelling here has to agree with `marks.css`.
 */
export const ClaudeLogoMark = shapeMark('Claude', claude)
export const OpenAILogoMark = shapeMark('OpenAI', openai)
export const GeminiLogoMark = shapeMark('Gemini', gemini)
export const OllamaLogoMark = shapeMark('Ollama', ollama)
export const QwenLogoMark = shapeMark('Qwen', qwen)

/**
 * These keep the colours of their picture files, so `marks.css` has no vendor name to go by here.
 */
export const MiniMaxLogoMark = pictureMark('MiniMax', minimax)
export const MetaLogoMark = pictureMark('Meta', meta)
export const MistralLogoMark = pictureMark('Mistral', mistral)
export const DeepSeekLogoMark = pictureMark('DeepSeek', deepseek)

/**
 * Drawn on a field of 24 by 24, so line widths shrink with the mark: 1.6 at size 13 comes out at
 * about 0.87 pixels.
 */
export const GLMLogoMark = drawnMark(
  'GLM',
  <g className="mark-lines" strokeWidth="1.6">
    <rect x="3" y="3" width="18" height="18" rx="5" />
    <path d="M8.5 8.5h7l-7 7h7" />
  </g>,
)
/** The company's own drawing is made of hairlines, which vanish at the size of a menu's icon. */
export const GemmaLogoMark = drawnMark(
  'Gemma',
  <>
    <circle cx="12" cy="12" r="9.5" fill="none" stroke="#4a86f7" strokeWidth="2" />
    <path d="M12 5.5q1 5.5 6.5 6.5q-5.5 1-6.5 6.5q-1-5.5-6.5-6.5q5.5-1 6.5-6.5z" fill="#4a86f7" />
  </>,
)
/**
 * A crescent: the arc of radius 9 is its outer edge, and the one of 7.2 runs back inside it. The
 * path names no fill and takes the one it inherits.
 */
export const KimiLogoMark = drawnMark('Kimi', <path d="M20.6 14.3A9 9 0 1 1 9.7 3.4a7.2 7.2 0 0 0 10.9 10.9z" />)
/**
 * Four squares with a gap of 1 between them and a margin of 2 around: 2 + 9.5 = 11.5, the next
 * begins at 12.5 and ends at 22.
 */
export const MicrosoftLogoMark = drawnMark(
  'Microsoft',
  <>
    <rect x="2" y="2" width="9.5" height="9.5" fill="#f35325" />
    <rect x="12.5" y="2" width="9.5" height="9.5" fill="#81bc06" />
    <rect x="2" y="12.5" width="9.5" height="9.5" fill="#05a6f0" />
    <rect x="12.5" y="12.5" width="9.5" height="9.5" fill="#ffba08" />
  </>,
)
export const NvidiaLogoMark = drawnMark(
  'Nvidia',
  <g className="mark-lines" strokeWidth="1.2">
    <path d="M2 12s3.8-6.5 10-6.5S22 12 22 12s-3.8 6.5-10 6.5S2 12 2 12z" />
    <circle cx="12" cy="12" r="3.8" />
    <circle cx="12" cy="12" r="0.6" />
  </g>,
)

/** The shape is painted through a mask, in the colours that `marks.css` gives the vendor in either theme. */
function shapeMark(vendor: string, shape: string) {
  // The span has no content, so its size must come from the style. The mask only cuts out the
  // shape; what shows through it is the background.
  return ({ size = 13, muted = false }: MarkProps) => (
    <span
      className="mark"
      data-vendor={vendor}
      data-muted={muted}
      role="img"
      aria-label={vendor}
      style={{ width: size, height: size, maskImage: `url("${shape}")` }}
    />
  )
}

/**
 * Takes no `muted` from its props: whoever passes it gets the mark in its usual colours.
 */
function pictureMark(vendor: string, picture: string) {
  return ({ size = 13 }: MarkProps) => <Logo picture={picture} name={vendor} size={size} />
}

/**
 * The drawing is created once and shared by every mark of that vendor on the page, so it must not
 * hold anything that has to be unique, such as an id.
 */
function drawnMark(vendor: string, drawing: ReactNode) {
  return ({ size = 13, muted = false }: MarkProps) => (
    <svg
      className="drawn-mark"
      data-vendor={vendor}
      data-muted={muted}
      role="img"
      aria-label={vendor}
      width={size}
      height={size}
      viewBox="0 0 24 24"
    >
      {drawing}
    </svg>
  )
}
