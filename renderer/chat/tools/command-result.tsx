/*
 * Shows a finished command like a terminal: folder and command in the head, its output and error
 * below, and the exit code in the footer. Content that cannot be parsed as an outcome renders
 * nothing.
 */
import { OneLine, ScrollArea, scrollByKeyboard, ToolCard } from '../../kit/index.ts'
import type { TabMessage } from '../../state/session-tab.ts'
import { parseCommandOutcome, withHomeAsTilde } from './tool-results.ts'
import './result-cards.css'

export function CommandResult({ content, toolInput }: Pick<TabMessage, 'content' | 'toolInput'>) {
  const outcome = parseCommandOutcome(content, toolInput)
  if (!outcome) return null
  // A null exit code leaves the footer out, but 0 is shown. Output is marked bad when the command
  // failed; error text is marked so even after a success.
  const { command, folder, output, error, exitCode, success } = outcome
  return (
    <ToolCard
      head={
        <ScrollArea className="command-head" ref={scrollByKeyboard}>
          {folder && <OneLine>{withHomeAsTilde(folder)}</OneLine>}
          <span>$ </span>
          {command}
        </ScrollArea>
      }
      footer={exitCode !== null && <span data-outcome={success ? 'good' : 'bad'}>exit {exitCode}</span>}
    >
      {output && <Output text={output} outcome={success ? 'plain' : 'bad'} />}
      {error && <Output text={error} outcome="bad" />}
    </ToolCard>
  )
}

function Output({ text, outcome }: { text: string; outcome: 'plain' | 'bad' }) {
  return (
    <div className="command-output" data-outcome={outcome}>
      <ScrollArea ref={scrollByKeyboard}>{text}</ScrollArea>
    </div>
  )
}
