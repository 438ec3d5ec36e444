/*
 * Times how the output of a long CLI run is parsed line by line while it is printed. Two files of
 * made-up output are written first, and cat plays the program that prints them. The same process
 * path is used with and without the parser, so the difference between those two is the parser's
 * share.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ClaudeRunParser } from '../main/cli/output/cli-run-parser.ts'
import { CliProcess } from '../main/cli/processes/cli-process.ts'
import { type Figure, timeInTurns } from './figure.ts'

const ROUNDS = 5
/**
 * 13 characters 80 times over, so each command's result has 1,040 characters.
 */
const COMMAND_OUTPUT = 'All is well. '.repeat(80)

/** An agent's run may print for ten minutes. What it says is read while it comes. */
export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  try {
    const [long, short] = [50, 5].map((megabytes) => writeRun(join(folder, `${megabytes}.jsonl`), megabytes)) as [
      string,
      string,
    ]
    const print = async (path: string, onLine: (line: string) => void) => {
      const command = { program: '/bin/cat', args: [path], folder, environment: {} }
      // Resolves when the process has ended, which is why read can call finish right after it.
      await new CliProcess(command, { onLine }).ended
    }
    const read = async (path: string) => {
      const parser = new ClaudeRunParser()
      await print(path, (line) => parser.add(line))
      parser.finish()
    }
    const [longRun, shortRuns, printed] = await timeInTurns(
      ROUNDS,
      () => read(long),
      async () => {
        // Ten runs of 5 MB print as much as one of 50 MB. If the cost of a line grew with the
        // lines before it, the long run would take clearly longer than the ten together.
        for (let run = 0; run < 10; run++) await read(short)
      },
      () => print(long, () => {}),
    )
    const figure = 'a CLI run that prints 50 MB, until its outcome is known'
    return [
      { figure, measured: longRun!, yardstick: 'the same program, its lines unread', yardstickMeasured: printed! },
      {
        figure: 'one such run',
        measured: longRun!,
        yardstick: 'ten runs that print 5 MB',
        yardstickMeasured: shortRuns!,
      },
    ]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

function writeRun(path: string, megabytes: number): string {
  const calls: string[] = []
  // The length is checked before each pair, so a file passes its size by less than one pair of
  // lines. All text is plain ASCII, so characters count as bytes.
  for (let id = 0, length = 0; length < megabytes * 1e6; id++) {
    const call = { type: 'tool_use', id: `t${id}`, name: 'Bash', input: { command: 'make' } }
    // Carries the id of the call just above, which ties the result to it.
    const result = { type: 'tool_result', tool_use_id: `t${id}`, content: COMMAND_OUTPUT }
    const lines = [
      { type: 'assistant', message: { id: `m${id}`, content: [call] } },
      { type: 'user', message: { content: [result] } },
    ]
    const text = lines.map((line) => `${JSON.stringify(line)}\n`).join('')
    length += text.length
    calls.push(text)
  }
  // The closing result line comes on top of the counted size and gives the run its outcome.
  writeFileSync(path, `${calls.join('')}${JSON.stringify({ type: 'result', result: 'Done' })}\n`)
  return path
}
