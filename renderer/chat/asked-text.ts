/** Text that the user is asked to allow, such as a command: it must read as what it does, and hide nothing. */

/** These turn the order of the letters around, so that a command reads as another one. */
const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g

export function withMarksShown(text: string): string {
  return text.replace(DIRECTION_MARKS, (mark) => `\\u${mark.charCodeAt(0).toString(16)}`)
}

/** For a first look: blank lines and wide gaps would push the end out of sight. */
export function withoutGaps(text: string): string {
  return text.replace(/\n\s*\n/g, '\n').replace(/[^\S\n]{20,}/g, ' ')
}
