import { constants, open } from 'node:fs/promises'
import type { CliCommand } from '../processes/cli-process.ts'

const { O_APPEND, O_CREAT, O_NOFOLLOW, O_WRONLY } = constants
const FOR_THE_USER_ALONE = 0o600

/**
 * Notes how Claude Code was started, without what it was told: memories and earlier conversations. Others use the folder of this
 * file too, and may have put something else in its place.
 */
export async function noteClaudeStart(
  path: string,
  { program, args, folder }: Omit<CliCommand, 'environment'>,
): Promise<void> {
  const shown = args.map((arg, at) => (args[at - 1] === '--append-system-prompt' ? `<${arg.length} characters>` : arg))
  const lines = [
    `[${new Date().toISOString()}] bin=${program}`,
    `args=${JSON.stringify(shown, null, 2)}`,
    `cwd=${folder}`,
  ]
  const file = await open(path, O_APPEND | O_CREAT | O_WRONLY | O_NOFOLLOW, FOR_THE_USER_ALONE)
  try {
    await file.chmod(FOR_THE_USER_ALONE) // fails for a file of somebody else
    await file.write(`${lines.join('\n')}\n\n`)
  } finally {
    await file.close()
  }
}
