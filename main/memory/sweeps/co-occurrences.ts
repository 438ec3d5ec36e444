/** The keywords of a text as numbers below `vocabularySize`, each once. */
type Keywords = Uint32Array
/** The places of two texts in the list, the lower one first. */
type Pair = [first: number, second: number]

/**
 * All pairs of texts that share at least two keywords, sorted by the first and then by the second. To compare each with each
 * would take minutes for a hundred thousand texts, so a table says which of them have a keyword.
 */
export function* findCoOccurrences(texts: readonly Keywords[], vocabularySize: number): Generator<Pair> {
  const sorted = texts.map((keywords) => keywords.toSorted())
  const commonest = findCommonest(sorted, vocabularySize)
  // Of two shared keywords, the rarer is the commonest of neither text. So that one can be left out, and with it the words
  // that nearly all texts have.
  const textsWith = new Map<number, number[]>()
  for (const [text, keywords] of sorted.entries()) {
    for (const keyword of keywords) {
      if (keyword === commonest[text]) continue
      const others = textsWith.get(keyword)
      if (others) others.push(text)
      else textsWith.set(keyword, [text])
    }
  }

  const timesMet = new Uint32Array(texts.length)
  for (const [first, keywords] of sorted.entries()) {
    const met: number[] = []
    for (const keyword of keywords) {
      if (keyword === commonest[first]) continue
      const others = textsWith.get(keyword)!
      for (let place = others.length - 1; others[place]! > first; place--) {
        const other = others[place]!
        if (timesMet[other]!++ === 0) met.push(other)
      }
    }
    const found = met.filter(
      (other) => timesMet[other]! > 1 || has(keywords, commonest[other]!) || has(sorted[other]!, commonest[first]!),
    )
    for (const other of met) timesMet[other] = 0
    for (const second of found.sort((a, b) => a - b)) yield [first, second]
  }
}

/** Of each text, the keyword that most texts have. Of several, the same one everywhere. */
function findCommonest(texts: readonly Keywords[], vocabularySize: number): Uint32Array {
  const counts = new Uint32Array(vocabularySize)
  for (const keywords of texts) for (const keyword of keywords) counts[keyword]!++
  return Uint32Array.from(texts, (keywords) =>
    keywords.reduce((commonest, keyword) => (counts[keyword]! >= counts[commonest]! ? keyword : commonest)),
  )
}

function has(sorted: Keywords, keyword: number): boolean {
  let start = 0
  let end = sorted.length
  while (start < end) {
    const middle = (start + end) >> 1
    if (sorted[middle]! < keyword) start = middle + 1
    else end = middle
  }
  return sorted[start] === keyword
}
