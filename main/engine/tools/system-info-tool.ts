/*
 * Describes the computer in short, readable texts. Most values come from Node itself, while disk
 * and battery come from two programs. A program that reports failure, or prints nothing usable,
 * costs only its own field, which then reads N/A.
 */
import { cpus, freemem, hostname, release, totalmem, type, uptime } from 'node:os'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import type { ToolExecutors } from './define-tools.ts'

const TIMEOUT_MS = 5_000
const UNKNOWN = 'N/A'

type Dependencies = { programs: Pick<LocalPrograms, 'run'>; platform: NodeJS.Platform }

export function createSystemInfoTool({ programs, platform }: Dependencies) {
  return {
    async get_system_info() {
      // The two run side by side, so a slow one does not add its wait to the other's.
      const [disk, battery] = await Promise.all([
        programs.run('df', ['-h', '/'], TIMEOUT_MS),
        programs.run('pmset', ['-g', 'batt'], TIMEOUT_MS),
      ])
      const processors = cpus()
      return {
        time: new Date().toLocaleString('en-US', { dateStyle: 'full', timeStyle: 'short' }),
        os: `${platform === 'darwin' ? 'macOS' : type()} ${release()}`,
        hostname: hostname(),
        cpu: processors[0]?.model ?? UNKNOWN,
        cores: processors.length,
        memory: {
          total: inGigabytes(totalmem()),
          free: inGigabytes(freemem()),
          used: inGigabytes(totalmem() - freemem()),
        },
        disk: disk.ok ? readDiskSpace(disk.output) : UNKNOWN,
        battery: (battery.ok && battery.output.match(/\d+%/g)?.join(', ')) || UNKNOWN,
        uptime: `${(uptime() / 3600).toFixed(1)} hours`,
      }
    },
  } satisfies ToolExecutors
}

/**
 * Counts in powers of ten: 17,179,869,184 bytes, which is 16 GiB, reads "17.2 GB".
 */
function inGigabytes(bytes: number): string {
  return `${(bytes / 1e9).toFixed(1)} GB`
}

/** The last line tells of the disk: its device, size, used and available space. */
function readDiskSpace(table: string): string {
  // From "/dev/disk1 460Gi 200Gi 250Gi 45% /" the second and fourth words are taken. Splitting
  // gives at least one line, even for empty output, which then ends as N/A.
  const [, size, , available] = table.trim().split('\n').at(-1)!.split(/\s+/)
  return size && available ? `${available} free of ${size}` : UNKNOWN
}
