/**
 * Runs a script inside an application of the Mac. What a model wrote stands in it as JSON, which is a value and never a part of
 * the program.
 */
import type { LocalPrograms } from '../../../programs/local-programs.ts'

export type ScriptRunner = Pick<LocalPrograms, 'run'>

/** Rejects with why it failed. */
export async function runScript(
  programs: ScriptRunner,
  script: string,
  values: Record<string, unknown>,
  timeoutMs: number,
): Promise<unknown> {
  const text = `const given = ${JSON.stringify(values)}\n${script}`
  const outcome = await programs.run('osascript', ['-l', 'JavaScript', '-e', text], timeoutMs)
  if (!outcome.ok) throw new Error(outcome.error)
  try {
    return JSON.parse(outcome.output)
  } catch {
    return undefined
  }
}
