const STOP_WORDS = new Set(
  `
    the and for with from that this have has had will would can could our your their they was were been being
    about over than then into onto where which what when who are but not its his her him she out off too via
    some these those also more most much many just only very user agent tarvio users agents memo memory prefer
    prefers like likes want wants need needs make makes made take takes took give gives gave says said tell told
    know knew knows feel feels felt find finds found look looks come comes came went goes really always never
    often sometimes usually probably maybe still even well rather
  `
    .trim()
    .split(/\s+/),
)

/** The words that say what a text is about, each once, in the order in which they stand there. */
export function findKeywords(text: string): Set<string> {
  const words = text.toLowerCase().match(/[a-z][a-z'-]{2,}/g) ?? []
  return new Set(words.filter((word) => word.length >= 4 && !STOP_WORDS.has(word)))
}
