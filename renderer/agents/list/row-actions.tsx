/*
 * Draws the chat, browser and run buttons of a row and passes their clicks to the callbacks it is
 * given. It holds no state.
 */
import { Button, IconButton, icons } from '../../kit/index.ts'

type RowActionsProps = {
  onChat: () => void
  onBrowser: () => void
  onRun: () => void
  browserActive: boolean
  /**
   * While true, the run button gets the text 'Running' as its busy state; otherwise it gets false,
   * not an empty text.
   */
  running: boolean
}

export function RowActions({ onChat, onBrowser, onRun, browserActive, running }: RowActionsProps) {
  return (
    <div className="agent-row-actions">
      <IconButton place="row" icon={icons.chat} label="Chat" onClick={onChat} />
      <IconButton
        place="row"
        icon={icons.screen}
        label={browserActive ? 'Hide browser' : 'Open browser'}
        active={browserActive}
        onClick={onBrowser}
      />
      <Button
        kind="primary"
        size="small"
        icon={icons.start}
        title={running ? 'Running…' : 'Run now'}
        busy={running && 'Running'}
        onClick={onRun}
      >
        Run
      </Button>
    </div>
  )
}
