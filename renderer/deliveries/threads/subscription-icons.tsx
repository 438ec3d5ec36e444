/** When the user is told of an agent's work. */
import { LineDrawing } from '../../kit/index.ts'

/**
 * Handed on as it is; without one, `LineDrawing` decides.
 */
type Size = { size?: number }

/** A bell that rings once. */
export const SubOnceIcon = ({ size }: Size) => (
  <LineDrawing size={size}>
    <path d="M5 17h13l-1.5-2.5V10.5a5 5 0 0 0-10 0v4L5 17Z" />
    <path d="M9.8 20a2 2 0 0 0 3.4 0" />
    <circle cx="19.5" cy="4.5" r="1.2" />
  </LineDrawing>
)

/**
 * Two arrows that follow each other round a circle, for being told again and again.
 */
export const SubAlwaysIcon = ({ size }: Size) => (
  <LineDrawing size={size}>
    <path d="M4.5 11a7.7 7.7 0 0 1 13.6-4L20 9" />
    <path d="M20 4.5V9h-4.5" />
    <path d="M19.5 13a7.7 7.7 0 0 1-13.6 4L4 15" />
    <path d="M4 19.5V15h4.5" />
  </LineDrawing>
)

export const SubImportantIcon = ({ size }: Size) => (
  <LineDrawing size={size}>
    <path d="M5 17h14l-1.5-2.5V10a5.5 5.5 0 0 0-11 0v4.5L5 17Z" />
    <path d="M10 20a2.2 2.2 0 0 0 4 0" />
    <path d="M12 8v3.5M12 14v.1" />
  </LineDrawing>
)
