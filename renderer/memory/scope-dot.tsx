import { type GraphScope, SCOPE_COLOR } from './graph/scopes.ts'
import './scope-dot.css'

/** Whose memory something is. What is none yet has a dashed ring, as on the map. */
export function ScopeDot({ scope }: { scope: GraphScope }) {
  const color = SCOPE_COLOR[scope]
  return (
    <span
      className="memory-dot"
      style={scope === 'ghost' ? { border: `1.5px dashed ${color}` } : { background: color }}
    />
  )
}
