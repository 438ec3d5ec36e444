import { readFileSync } from 'node:fs'
import type { LocalPrograms } from '../../programs/local-programs.ts'

const TIMEOUT_MS = 2_000

/** When a process was started, in the system's own words. Ids are given again; an id and its start are not. */
export async function readProcessStart(pid: number, programs: LocalPrograms): Promise<string | null> {
  if (process.platform === 'linux') return readLinuxProcessStart(pid)
  const answer = await programs.run('/bin/ps', ['-o', 'lstart=', '-p', String(pid)], TIMEOUT_MS)
  return (answer.ok && answer.output.trim()) || null
}

/** The clock of `ps` may be off by a second here; the kernel counts from the start of the computer. */
function readLinuxProcessStart(pid: number): string | null {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8')
    const ticks = status.slice(status.lastIndexOf(')') + 2).split(' ')[19]
    return `${readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()}:${ticks}`
  } catch {
    return null
  }
}
