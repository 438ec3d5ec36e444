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
  const counts = countTexts(sorted, vocabularySize)
  // Of two shared keywords, the rarer is the commonest of neither text. So that one can be left out of the table, and with it
  // the words that nearly all texts have.
  const commonest = sorted.map((keywords) => findCommonest(keywords, counts))
  const telling = sorted.map((keywords, text) => keywords.filter((keyword) => keyword !== commonest[text]))
  const { textsWith, ends } = listTexts(telling, counts)

  const timesMet = new Uint32Array(texts.length)
  for (const [first, keywords] of telling.entries()) {
    const met: number[] = []
    for (const keyword of keywords) {
      for (let place = ends[keyword]! - 1; textsWith[place]! > first; place--) {
        const second = textsWith[place]!
        if (timesMet[second]!++ === 0) met.push(second)
      }
    }
    const found = met.filter(
      (second) =>
        timesMet[second]! > 1 || has(sorted[first]!, commonest[second]!) || has(sorted[second]!, commonest[first]!),
    )
    for (const second of met) timesMet[second] = 0
    for (const second of found.sort((a, b) => a - b)) yield [first, second]
  }
}

function countTexts(texts: Keywords[], vocabularySize: number): Uint32Array {
  const counts = new Uint32Array(vocabularySize)
  for (const keywords of texts) for (const keyword of keywords) counts[keyword]!++
  return counts
}

/** The keyword that most texts have. Where several are as common, all texts agree on one. */
function findCommonest(keywords: Keywords, counts: Uint32Array): number {
  return keywords.reduce((commonest, keyword) => (counts[keyword]! >= counts[commonest]! ? keyword : commonest))
}

/** The texts with each keyword, in their order, one keyword behind the other. `ends` says where those of a keyword end. */
function listTexts(texts: Keywords[], counts: Uint32Array) {
  const ends = new Uint32Array(counts.length)
  for (let keyword = 1; keyword < counts.length; keyword++) ends[keyword] = ends[keyword - 1]! + counts[keyword - 1]!
  const textsWith = new Uint32Array(counts.reduce((sum, count) => sum + count, 0))
  for (const [text, keywords] of texts.entries()) {
    for (const keyword of keywords) textsWith[ends[keyword]!++] = text
  }
  return { textsWith, ends }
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
