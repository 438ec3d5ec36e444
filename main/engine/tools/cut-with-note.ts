import { cutText } from '../../cut-text.ts'

/** Cuts a long text and says so behind it. */
export function cutWithNote(text: string, length: number, note: string): string {
  return text.length > length ? `${cutText(text, length)}\n\n${note}` : text
}
