import { cutText } from '../../cut-text.ts'

/** What is too long ends in an ellipsis, which counts. */
export function clip(text: string, length: number): string {
  return text.length > length ? `${cutText(text, length - 1)}…` : text
}
