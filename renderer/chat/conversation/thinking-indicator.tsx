import { TarvioLogoMark } from '../../logos/index.ts'
import './light-band.css'
import './thinking-indicator.css'

type ThinkingIndicatorProps = {
  label: string
  /** Of the mark. */
  size?: number
}

/** Tells that the assistant is at work, and on what. */
export function ThinkingIndicator({ label, size = 18 }: ThinkingIndicatorProps) {
  return (
    <span className="thinking" role="status">
      <span aria-hidden="true">
        <TarvioLogoMark size={size} />
      </span>
      <span className="light-band">{label.replace(/[\s.…]+$/, '')}</span>
      <i />
      <i />
      <i />
    </span>
  )
}
