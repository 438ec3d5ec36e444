/** Tells what an agent says of its work from what it has to say. */
const NARRATION_MAX_CHARS = 300
/**
 * Tables, code, headings and lists count as content whatever their words: "- Opening the page" is
 * no narration.
 */
const MARKED_UP = /^(?:\||```|#|- |\* )/
/**
 * Looks at the start alone, in any case of letters.
 */
const NARRATION_PREFIX =
  /^(?:let me|i'll|i will|i've|i'm|i am|now let me|now i'll|now i will|now i'm|now i need|now i |now[,. ]|okay|ok |alright|great |perfect |next|searching for|looking for|navigating to|opening|clicking|typing|pressing|finding|scrolling|reading |taking|got |results? (?:are|is|loaded)|the page|page loaded|element index|found it|need to|let's|going to|attempting|first,|both|from|to)/i
/**
 * Found anywhere, but as whole words: "The form is filled" matches by its last word.
 */
const NARRATION_SIGNALS =
  /\b(?:let me|i'll|i'm|i've|i will|let's|clicking|typing|navigating|opening|scrolling|searching|pressing|filling|accepting|trying|attempting|checking|navigated|clicked|typed|filled|scrolled|pressed|loaded|hit a bot check|is now (?:showing|loaded|displaying)|is blocked|is blocking|homepage|cookies|accept cookies|search form|pass(?:es)? bot|page state|element index|passenger name form|take a screenshot|take a look|check the|go (?:back|to|directly))\b/i

export function isNarrationLine(paragraph: string): boolean {
  const text = paragraph.trim()
  // Length is taken after trimming: 300 characters may still be narration, 301 are content. This
  // check comes first, so it outweighs both patterns.
  if (!text || text.length > NARRATION_MAX_CHARS || MARKED_UP.test(text)) return false
  return NARRATION_PREFIX.test(text) || NARRATION_SIGNALS.test(text)
}
