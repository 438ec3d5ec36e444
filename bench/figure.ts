/** One measurement and what it is compared with, taken in the same run: times alone say nothing about another computer. */
export type Figure = { figure: string; measured: string; yardstick: string; yardstickMeasured: string }

/** The median time of each of the tasks, which take turns so that a busy moment of the computer hits them alike. */
export async function timeInTurns(rounds: number, ...tasks: (() => unknown)[]): Promise<string[]> {
  const times = tasks.map((): number[] => [])
  for (let round = 0; round < rounds; round++) {
    for (const [index, task] of tasks.entries()) {
      const startedAt = performance.now()
      await task()
      times[index]!.push(performance.now() - startedAt)
    }
  }
  return times.map(medianOf)
}

export function medianOf(times: number[]): string {
  return `${times.toSorted((one, other) => one - other)[times.length >> 1]!.toFixed(2)} ms`
}
