import type { LocalPrograms } from '../../programs/local-programs.ts'

const SCRIPT_TIMEOUT_MS = 15_000

/** A text as it stands in a script. The backslashes first: else one before a quote would end the text there. */
export function quoteForAppleScript(text: string): string {
  return `"${text.replaceAll('\\', '\\\\').replaceAll('"', '\\"')}"`
}

/** Answers what it printed; rejects with the reason of its failure. */
export async function runAppleScript(programs: Pick<LocalPrograms, 'runAppleScript'>, script: string): Promise<string> {
  const outcome = await programs.runAppleScript([script], SCRIPT_TIMEOUT_MS)
  if (!outcome.ok) throw new Error(outcome.error)
  return outcome.output.trim()
}
