/** Which pages can be reached directly: the first, the last, and those around the one that is shown. */
export function listedPages(page: number, pageCount: number): { number: number; follows: boolean }[] {
  const around = [page - 1, page, page + 1].filter((number) => number > 1 && number < pageCount)
  const numbers = pageCount > 1 ? [1, ...around, pageCount] : [1]
  return numbers.map((number, index) => ({ number, follows: index === 0 || numbers[index - 1] === number - 1 }))
}
