import './status-dot.css'

type StatusDotProps = {
  /** The first four are states of chats and agents, the others those of services and connections. */
  state: 'idle' | 'active' | 'complete' | 'error' | 'running' | 'passing' | 'unknown' | 'failed'
  size?: 4 | 5 | 6 | 8
  pulsing?: boolean
  /** At the lower right corner of the picture that it follows, ringed in the colour of the ground. */
  onPicture?: boolean
}

/** Always beside a word that says the same: colour alone tells too little. */
export function StatusDot({ state, size = 6, pulsing = false, onPicture = false }: StatusDotProps) {
  return (
    <span
      className="kit-status-dot"
      data-state={state}
      data-pulsing={pulsing}
      data-on-picture={onPicture}
      style={{ width: size, height: size }}
    />
  )
}
