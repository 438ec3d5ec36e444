/*
 * Times a question to a command line program through the session manager, against writing the same
 * input to the program directly. A small shell script takes the program's place, so hardly any
 * time goes into the answer itself. Both ways are timed twice, with a program started for the
 * question and with one that is already running.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createCliChats, until } from '../main/cli/chat/chat-fixture.ts'
import { claudeMessage } from '../main/cli/output/claude-input.ts'
import { type Figure, timeInTurns } from './figure.ts'

const ROUNDS = 10
const text = { type: 'assistant', message: { id: 'm', content: [{ type: 'text', text: 'Hello' }] } }
/**
 * Answers each line of input with two lines, the text and the result that ends the turn. The JSON
 * stands in single quotes for the shell, so the text must not contain one.
 */
const SCRIPT = `while read -r line; do echo '${JSON.stringify(text)}'; echo '{"type":"result","session_id":"s"}'; done`

/** From Enter to the first words in the tab, with a program that answers at once. */
export async function measure(): Promise<Figure[]> {
  const cleanups: (() => unknown)[] = []
  const { programs, claudeCodeManager, home, told } = createCliChats({ after: (run) => cleanups.push(run) })
  const path = programs.install('claude', SCRIPT)
  let tabs = 0
  const ask = async (tabId: string) => {
    // A tab that lives still has what it was told in earlier rounds, so only something beyond this
    // count is a new answer.
    const before = told(tabId).length
    await claudeCodeManager.startSession({ tabId, folder: home })
    claudeCodeManager.sendMessage('Hello', tabId)
    await until(() => told(tabId).length > before)
    // Waits for the end of the turn as well, so that the next question to this tab does not meet
    // one still being answered.
    await until(() => !claudeCodeManager.isAnswering(tabId))
  }
  const live = spawn(path)
  const askBare = async (program = live) => {
    program.stdin.write(claudeMessage('Hello'))
    await once(program.stdout, 'data')
  }
  // One question to each before the timing, so that the live session and the live program have
  // both started by then.
  await Promise.all([ask('live'), askBare()])
  const [inNew, bareNew, inLive, bareLive] = await timeInTurns(
    ROUNDS,
    () => ask(`tab ${tabs++}`),
    async () => {
      const program = spawn(path)
      await askBare(program)
      program.kill()
    },
    () => ask('live'),
    () => askBare(),
  )
  // Also needed for this process to end, as a running child would keep it alive.
  live.kill()
  claudeCodeManager.endAllSessions()
  for (const run of cleanups) await run()
  return [
    {
      figure: 'first words of Claude Code in a new tab',
      measured: inNew!,
      yardstick: 'the bare program',
      yardstickMeasured: bareNew!,
    },
    {
      figure: 'first words of Claude Code in a session that lives',
      measured: inLive!,
      yardstick: 'the bare program',
      yardstickMeasured: bareLive!,
    },
  ]
}
