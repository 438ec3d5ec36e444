/*
 * Draws a sheet with a cut corner and a question mark; its dot is a very short stroke.
 */
import { LineDrawing } from '../../../kit/index.ts'

/** For files that a system hides. */
export function QuestionFileIcon({ size }: { size?: number }) {
  return (
    <LineDrawing size={size} stroke={1.5}>
      <path d="M14.25 3H5.75a1 1 0 0 0-1 1v16a1 1 0 0 0 1 1h12.5a1 1 0 0 0 1-1V8l-5-5Z" />
      <path d="M9.9 11.2a2.1 2.1 0 1 1 3 1.9c-.6.3-.9.7-.9 1.3" />
      <path d="M12 17.2v.1" />
    </LineDrawing>
  )
}
