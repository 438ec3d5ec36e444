import { Button, icons, OneLine, Still, ToolCard } from '../../kit/index.ts'
import { openFile } from './open-file.ts'
import type { ToolInput } from './tool-descriptions.ts'
import { fileNameOf, textChangeOf, withHomeAsTilde } from './tool-results.ts'
import './result-cards.css'

/** Shows all of the old text as removed and all of the new text as added. */
export function DiffView({ input }: { input: ToolInput | undefined }) {
  const change = textChangeOf(input)
  if (!change) return null
  const { path } = change
  const removed = change.removed.split('\n')
  const added = change.added ? change.added.split('\n') : []
  return (
    <ToolCard
      head={
        <>
          <icons.file size={14} />
          <OneLine>{fileNameOf(path)}</OneLine>
          <Button kind="text" onClick={() => openFile(path)}>
            Open
          </Button>
        </>
      }
      footer={
        <>
          <span data-outcome="bad">-{removed.length}</span>
          <span data-outcome="good">+{added.length}</span>
          <OneLine>{withHomeAsTilde(path)}</OneLine>
        </>
      }
    >
      <Still className="diff">
        <Lines sign="-" lines={removed} />
        {added.length > 0 && <Lines sign="+" lines={added} />}
      </Still>
    </ToolCard>
  )
}

/** Two blocks of text whatever the number of lines, so that a long file costs the page no more than a short one. */
function Lines({ sign, lines }: { sign: '+' | '-'; lines: string[] }) {
  return (
    <div className="diff-half" data-sign={sign}>
      <pre aria-hidden="true">{lines.map((_, index) => index + 1).join('\n')}</pre>
      <pre>{lines.map((line) => `${sign} ${line}`).join('\n')}</pre>
    </div>
  )
}
