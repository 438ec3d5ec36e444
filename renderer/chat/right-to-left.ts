/** From Hebrew to Arabic, with the marks that only give a direction, and the scripts beyond the 65,536th character. */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\u200f\u202b\u202e\u2067\ufb1d-\ufdff\ufe70-\ufeff\ud802\ud803\ud83a\ud83b]/

/**
 * Only such a text needs a direction for each of its lines. To find it, Chromium reads the rest of the paragraph for every
 * line, which takes it twenty seconds for a megabyte in one paragraph.
 */
export function hasRightToLeft(text: string): boolean {
  return RIGHT_TO_LEFT.test(text)
}
