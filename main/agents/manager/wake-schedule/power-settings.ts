/** Reads and changes when a Mac sleeps. Only numbers and words of this app ever get into the commands. */
import type { ProgramResult } from '../../../programs/run-program.ts'

const READ_TIMEOUT_MS = 3_000
const PROMPT_TIMEOUT_MS = 30_000

export type RunTool = (program: string, args: string[], timeoutMs: number) => Promise<ProgramResult>

/** While the computer is plugged in: minutes until it sleeps, and whether it wakes for the network. */
export type AcPowerSettings = { sleep: number; disksleep: number; womp: number; powernap: number }

const KEYS = ['sleep', 'disksleep', 'womp', 'powernap'] as const

export async function isOnAcPower(runTool: RunTool): Promise<boolean> {
  const result = await runTool('pmset', ['-g', 'batt'], READ_TIMEOUT_MS)
  return result.ok && result.output.includes('AC Power')
}

/** null when they can't be told. */
export async function readPmsetCustom(runTool: RunTool): Promise<AcPowerSettings | null> {
  const result = await runTool('pmset', ['-g', 'custom'], READ_TIMEOUT_MS)
  if (!result.ok) return null
  const [, ofAcPower] = /^AC Power:.*\n((?:[^A-Za-z0-9\n].*(?:\n|$)|\n)*)/m.exec(result.output) ?? []
  const text = ofAcPower ?? result.output
  const values = KEYS.map((key) => new RegExp(`\\b${key}\\s+(\\d+)`).exec(text)?.[1])
  if (values.includes(undefined)) return null
  const [sleep, disksleep, womp, powernap] = values.map(Number) as [number, number, number, number]
  return { sleep, disksleep, womp: womp === 1 ? 1 : 0, powernap: powernap === 1 ? 1 : 0 }
}

/** Asks for the administrator's password. */
export async function setAcPmset(runTool: RunTool, settings: AcPowerSettings): Promise<boolean> {
  const values = KEYS.map((key) => `${key} ${Math.trunc(settings[key])}`)
  const result = await runAsAdministrator(runTool, `pmset -c ${values.join(' ')}`)
  return result.ok
}

export function runAsAdministrator(runTool: RunTool, command: string): Promise<ProgramResult> {
  return runTool('osascript', ['-e', `do shell script "${command}" with administrator privileges`], PROMPT_TIMEOUT_MS)
}
