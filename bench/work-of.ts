import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

/** The share of a processor that a process takes in that time. Only Linux tells. */
export async function workOf(pid: number, milliseconds: number): Promise<string> {
  const ticks = () => {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ')
    return Number(fields[11]) + Number(fields[12]) // a hundredth of a second each
  }
  const before = ticks()
  await wait(milliseconds)
  return `${(((ticks() - before) * 10 * 100) / milliseconds).toFixed(1)} %`
}
