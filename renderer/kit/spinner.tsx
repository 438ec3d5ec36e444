import './spinner.css'

/** Serves as an icon too, in place of the one whose work is under way. */
export function Spinner({ size = 14 }: { size?: number }) {
  return (
    <svg className="kit-spinner" width={size} height={size} viewBox="0 0 16 16" aria-hidden="true">
      <circle className="kit-spinner-arc" cx="8" cy="8" r="6" />
      <g className="kit-spinner-dots">
        <circle cx="3" cy="8" r="1.5" />
        <circle cx="8" cy="8" r="1.5" />
        <circle cx="13" cy="8" r="1.5" />
      </g>
    </svg>
  )
}
