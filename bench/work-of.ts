import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

/** The share of a processor that these processes take in that time. Only Linux tells. */
export async function workOf(pids: number[], milliseconds: number): Promise<string> {
  const ticks = (pid: number) => {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ')
    return Number(fields[11]) + Number(fields[12]) // a hundredth of a second each
  }
  const allTicks = () => pids.reduce((sum, pid) => sum + ticks(pid), 0)
  const before = allTicks()
  await wait(milliseconds)
  return `${(((allTicks() - before) * 10 * 100) / milliseconds).toFixed(1)} %`
}

/** The process and all that it has started. What they share counts once in their memory. */
export function familyOf(pid: number): { pids: number[]; memory: string } {
  const listed = execFileSync('ps', ['-e', '-o', 'pid=,ppid=,pss='], { encoding: 'utf8' })
  const processes = listed
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number) as [number, number, number])
  const pids = new Set([pid])
  for (const [child, parent] of processes.toSorted(([one], [other]) => one - other))
    if (pids.has(parent)) pids.add(child)
  const kilobytes = processes.reduce((sum, [own, , size]) => (pids.has(own) ? sum + size : sum), 0)
  return { pids: [...pids], memory: `${Math.round(kilobytes / 1_024)} MB` }
}
