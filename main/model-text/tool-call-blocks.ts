export type Block = { opening: RegExpExecArray; body: string; start: number; end: number }

/**
 * Finds what stands between an opening and the first closing after it, from left to right and without overlaps. Both
 * patterns are global. No part of the text is read twice: models that lose their way repeat an opening thousands of times.
 */
export function* findBlocks(
  text: string,
  opening: RegExp,
  closingOf: (opening: RegExpExecArray) => RegExp,
): Generator<Block> {
  const findNext = createFinder(text)
  for (let from = 0; ; ) {
    const first = findNext(opening, from)
    if (!first) return
    const bodyStart = first.index + first[0].length
    const last = findNext(closingOf(first), bodyStart)
    from = last ? last.index + last[0].length : bodyStart
    if (last) yield { opening: first, body: text.slice(bodyStart, last.index), start: first.index, end: from }
  }
}

/** Positions may only grow from call to call; a match that still lies ahead is then the next one again. */
function createFinder(text: string) {
  const latest = new Map<RegExp, RegExpExecArray | null>()
  return (pattern: RegExp, from: number): RegExpExecArray | null => {
    const known = latest.get(pattern)
    if (known === null || (known && known.index >= from)) return known
    pattern.lastIndex = from
    const match = pattern.exec(text)
    latest.set(pattern, match)
    return match
  }
}
