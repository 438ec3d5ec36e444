/** Runs commands with the user's own rights: there is no sandbox, only the list of refused commands. */
import { markCut } from '../../cut-text.ts'
import { captureCommand } from '../../programs/capture-command.ts'
import { positiveNumberOf, textOf } from './argument-values.ts'
import { cutWithNote } from './cut-with-note.ts'
import type { ToolExecutors } from './define-tools.ts'
import { expandPath } from './expand-path.ts'
import { keepWhole } from './keep-whole.ts'
import { isRefusedCommand } from './refused-commands.ts'

const USUAL_TIMEOUT_SECONDS = 30
/**
 * The most that a call can ask for: a `timeout` of 1000 becomes 300 seconds.
 */
const MAX_TIMEOUT_SECONDS = 300
/**
 * The note that follows a cut output repeats this number in words, so the two have to change
 * together.
 */
const MAX_OUTPUT_LENGTH = 5_000
const MAX_FAILED_OUTPUT_LENGTH = 3_000
const MAX_ERROR_LENGTH = 2_000
const REFUSAL = 'This command is too dangerous to execute. It could destroy system files.'

type Dependencies = { homeFolder: string; environment: NodeJS.ProcessEnv; platform: NodeJS.Platform }

/**
 * The answer has two forms. A command that exits with 0 gives a single `output`; any other gives
 * output and error apart, each with its own limit. When something is cut, `keepWhole` adds its
 * fields about the full text.
 */
export function createCommandTool({ homeFolder, environment, platform }: Dependencies) {
  return {
    async execute_command(args, turn) {
      const command = textOf(args['command']).trim()
      if (!command) return { success: false, error: 'No command provided' }
      // Comes before anything is started. `blocked` tells a refusal from a command that ran and
      // failed.
      if (isRefusedCommand(command)) return { success: false, error: REFUSAL, command, blocked: true }

      const cwd = expandPath(textOf(args['working_directory']) || '~', homeFolder, turn)
      // Fractions count, so 0.2 gives 200 ms. Zero, a negative number or a text that is no number
      // gives the usual 30 seconds.
      const seconds = Math.min(positiveNumberOf(args['timeout'], USUAL_TIMEOUT_SECONDS), MAX_TIMEOUT_SECONDS)
      const { output, errors, exitCode, failure } = await captureCommand(command, {
        folder: cwd,
        environment,
        platform,
        timeoutMs: seconds * 1000,
        signal: turn.signal, // also when its user signs out
      })
      if (exitCode === 0) {
        // Error output is told only when there is no other.
        const told = output || errors // as `java -version` tells it
        const shown = cutWithNote(told, MAX_OUTPUT_LENGTH, '[... output truncated at 5000 chars]') || '(no output)'
        // `false` when nothing was cut, which adds no field when it is spread below.
        const rest = told.length > MAX_OUTPUT_LENGTH && (await keepWhole(told))
        return { success: true, command, cwd, ...rest, output: shown, exitCode }
      }
      // The reason for a stop comes first, then what the program itself wrote as errors.
      const told = [failure, errors].filter(Boolean).join('\n')
      // One text over its limit is enough to keep both in full.
      const isCut = output.length > MAX_FAILED_OUTPUT_LENGTH || told.length > MAX_ERROR_LENGTH
      return {
        success: false,
        command,
        cwd,
        ...(isCut && (await keepWhole([output, errors].filter(Boolean).join('\n')))),
        output: markCut(output, MAX_FAILED_OUTPUT_LENGTH),
        // That it was stopped at its time limit is seen in nothing that it has printed.
        error: markCut(told, MAX_ERROR_LENGTH) || `The command failed with exit code ${exitCode}`,
        exitCode: exitCode ?? 1,
      }
    },
  } satisfies ToolExecutors
}
