/** The marks of the companies whose models and programs Tarvio works with. */
import claude from '@lobehub/icons-static-svg/icons/claude.svg'
import gemini from '@lobehub/icons-static-svg/icons/gemini.svg'
import ollama from '@lobehub/icons-static-svg/icons/ollama.svg'
import openai from '@lobehub/icons-static-svg/icons/openai.svg'
import './marks.css'

type MarkProps = { size?: number }

export const ClaudeLogoMark = vendorMark('Claude', claude)
export const OpenAILogoMark = vendorMark('OpenAI', openai)
export const GeminiLogoMark = vendorMark('Gemini', gemini)
export const OllamaLogoMark = vendorMark('Ollama', ollama)

/** The shape is painted through a mask, in the colours that `marks.css` gives the vendor in either theme. */
function vendorMark(vendor: string, shape: string) {
  return ({ size = 13 }: MarkProps) => (
    <span
      className="mark"
      data-vendor={vendor}
      role="img"
      aria-label={vendor}
      style={{ width: size, height: size, maskImage: `url("${shape}")` }}
    />
  )
}
