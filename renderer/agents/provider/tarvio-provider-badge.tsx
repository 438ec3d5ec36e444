/** A T of pixels: where each run begins, how long it is, and the rows that have it. */
const RUNS = [
  { x: 3, width: 18, rows: [4, 5, 6, 7] },
  { x: 3, width: 4, rows: [8, 9] },
  { x: 17, width: 4, rows: [8, 9] },
  { x: 10, width: 4, rows: [8, 9, 10, 11, 12, 13, 14, 15, 16, 17] },
  { x: 7, width: 10, rows: [18, 19, 20] },
]
const SHAPE = RUNS.flatMap(({ x, width, rows }) => rows.map((y) => `M${x} ${y}h${width}v1h-${width}z`)).join('')

type TarvioProviderBadgeProps = { size?: number; color?: string }

/** Marks agents on the models that Tarvio once chose by itself. */
export function TarvioProviderBadge({ size = 12, color = 'currentColor' }: TarvioProviderBadgeProps) {
  return (
    <svg width={size} height={size} viewBox="0 0 24 24" shapeRendering="crispEdges" fill={color} aria-hidden="true">
      <path d={SHAPE} />
    </svg>
  )
}
