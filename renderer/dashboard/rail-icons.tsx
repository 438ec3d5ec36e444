/*
 * Draws two icons of the dashboard's rail and hands their size on to `LineDrawing`, which also
 * decides when none is given.
 */
import { LineDrawing } from '../kit/index.ts'

type IconProps = { size?: number }

export function BrainIcon({ size }: IconProps) {
  // The left half only. The matrix below turns x into 24 − x, which mirrors it at the middle line
  // x = 12: a point at 4 lands at 20. A change here therefore shows on both sides.
  const half = (
    <>
      <path d="M12 5.2A2.9 2.9 0 0 0 6.4 6 3.1 3.1 0 0 0 4 9.2c0 .7.2 1.3.5 1.8A3.2 3.2 0 0 0 3.5 13.4c0 1.4.9 2.6 2.2 3A3.1 3.1 0 0 0 8.7 19.5 3 3 0 0 0 12 18.8" />
      <path d="M6.4 6c.1 1 .7 1.8 1.6 2.2" />
      <path d="M5.7 16.4c.2-1.3 1.2-2.2 2.5-2.3" />
    </>
  )
  return (
    <LineDrawing size={size}>
      <path d="M12 5.2v13.6" />
      {half}
      <g transform="matrix(-1 0 0 1 24 0)">{half}</g>
    </LineDrawing>
  )
}

export function ChatsIcon({ size }: IconProps) {
  return (
    <LineDrawing size={size}>
      <path d="M4.75 8.5h9.5c.97 0 1.75.78 1.75 1.75v5.5c0 .97-.78 1.75-1.75 1.75H6.5L3 20.25v-10c0-.97.78-1.75 1.75-1.75Z" />
      <path d="M8 8.5V5.5c0-.97.78-1.75 1.75-1.75h9.5c.97 0 1.75.78 1.75 1.75v10L17.75 13H16" />
    </LineDrawing>
  )
}
