/*
 * Renders one modal for the four stages of a team import, with title, subtitle, body and footer
 * chosen by the stage in the picker's store. The usePicker prop is both the hook that components
 * subscribe with and the carrier of fixed data such as team and url. Buttons and the select-all
 * key call the store's actions, and runImport moves the stage on, which redraws the dialog.
 * Closing goes through the page's useImport store, as this component holds no open flag.
 */
import { type ReactNode, useEffect, useState } from 'react'
import type { TeamImportResult } from '../../../window-bridge/github-imports.ts'
import { Button, Fold, Modal, Note, Progress } from '../../kit/index.ts'
import { counted } from '../../org/counted.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { summarize } from './github-import.ts'
import { SelectStage } from './select-stage.tsx'
import { buildRequest, type TeamPicker } from './team-picker.ts'

const TITLES = {
  select: 'Choose agents to import',
  import: 'Importing agents',
  done: 'Import complete',
  error: 'Import failed',
}

/** Chooses among the agents of a repository, and tells which of them came in. */
export function GitHubTeamImportPicker({ usePicker }: { usePicker: TeamPicker }) {
  const { useImport } = useAgentsPage()
  const stage = usePicker((state) => state.stage)
  const result = usePicker((state) => state.result)
  const { tryAnother, leave, completeTeamImport } = useImport.getState()
  // Nothing happens on mount; the cleanup unsubscribes from import statuses when the dialog goes
  // away or is given another picker.
  useEffect(() => () => usePicker.getState().stopListening(), [usePicker])
  useSelectAllKey(usePicker, stage === 'select')
  // The store sets result together with the stage done, and this is reached from that stage alone,
  // so the assertion holds.
  const complete = () => void completeTeamImport(result!)
  // Escape depends on the stage, while a click on the backdrop calls leave at each of them. Once
  // done, Escape hands over the result just as the Close button does.
  const wayOut = { select: tryAnother, import: leave, done: complete, error: tryAnother }
  return (
    <Modal
      width={620}
      backdrop="blur"
      label="GitHub team import"
      title={TITLES[stage]}
      subtitle={<Subtitle usePicker={usePicker} />}
      onBackdropClick={leave}
      onEscape={wayOut[stage]}
      footer={<PickerFooter usePicker={usePicker} onCancel={tryAnother} onComplete={complete} />}
    >
      {stage === 'select' && <SelectStage usePicker={usePicker} />}
      {stage === 'import' && <ProgressStage usePicker={usePicker} />}
      {stage === 'done' && <DoneStage {...result!} />}
      {stage === 'error' && <ErrorStage usePicker={usePicker} />}
    </Modal>
  )
}

/** In a text field the key keeps its own meaning. */
function useSelectAllKey(usePicker: TeamPicker, isListening: boolean) {
  useEffect(() => {
    // Outside the select stage there is no listener, so the key cannot change a selection whose
    // import is running or over.
    if (!isListening) return
    const press = (event: KeyboardEvent) => {
      const isSelectAll = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a'
      // A checkbox is an input too, but has no text to select, so the shortcut still works right
      // after ticking a row.
      if (!isSelectAll || (event.target as Element).matches('textarea, input:not([type="checkbox"])')) return
      // Otherwise the browser would also mark the text of the page.
      event.preventDefault()
      usePicker.getState().selectAll()
    }
    addEventListener('keydown', press)
    return () => removeEventListener('keydown', press)
  }, [usePicker, isListening])
}

function Subtitle({ usePicker }: { usePicker: TeamPicker }) {
  const { stage, result, error } = usePicker()
  switch (stage) {
    // The scheme is cut for display, so what is shown begins with the host; a URL typed without
    // one stays as it is.
    case 'select':
      return (
        <>
          Found {usePicker.team.agents.length} agents in <code>{usePicker.url.replace(/^[a-z]+:\/\//, '')}</code>.
        </>
      )
    case 'import':
      return <CurrentAgent usePicker={usePicker} />
    case 'done':
      return summarize(result!.imported.length, result!.failed.length)
    case 'error':
      // An empty message counts as none here, which ?? would let through.
      return error || 'Something went wrong.'
  }
}

function CurrentAgent({ usePicker }: { usePicker: TeamPicker }) {
  const progress = usePicker((state) => state.progress)
  // Null from the start of runImport until the first importing status, and again when a retry
  // begins.
  if (!progress) return 'Preparing import…'
  return (
    <>
      Importing {progress.index} of {progress.total}: <strong>{progress.current}</strong>
    </>
  )
}

type PickerFooterProps = { usePicker: TeamPicker; onCancel: () => void; onComplete: () => void }

function PickerFooter({ usePicker, onCancel, onComplete }: PickerFooterProps) {
  // Takes the whole state because buildRequest needs the selection, the destination and the new
  // name. The Import button is thus disabled by the same check that makes runImport return early.
  const state = usePicker()
  const { stage, selected, runImport } = state
  const count = selected.size
  const confirm = (label: string, onClick: () => void, disabled = false): ReactNode => (
    <Button kind="primary" disabled={disabled} onClick={onClick}>
      {label}
    </Button>
  )
  return (
    <div className="agents-dialog-footer">
      <span>
        {stage === 'select' &&
          (count > 0 ? `${count} of ${usePicker.team.agents.length} selected` : 'Select agents to import')}
      </span>
      {(stage === 'select' || stage === 'error') && <Button onClick={onCancel}>Cancel</Button>}
      {stage === 'select' &&
        confirm(
          `Import ${counted(count, 'agent')}`,
          () => void runImport(),
          !buildRequest(state, { url: usePicker.url, ref: usePicker.team.ref }),
        )}
      {stage === 'import' && confirm('Importing…', () => {}, true)}
      {stage === 'done' && confirm('Close', onComplete)}
      {stage === 'error' && confirm('Retry', () => void runImport())}
    </div>
  )
}

/**
 * The bar takes a fraction: agent 3 of 12 gives 0.25. Before the first status there is nothing to
 * divide, so it shows 0.
 */
function ProgressStage({ usePicker }: { usePicker: TeamPicker }) {
  const progress = usePicker((state) => state.progress)
  return (
    <div className="team-progress">
      <Progress label="Import" value={progress ? progress.index / progress.total : 0} />
      <p>
        <CurrentAgent usePicker={usePicker} />
      </p>
    </div>
  )
}

/**
 * Failures are shown outright, while the imported agents wait in a fold that starts closed.
 */
function DoneStage({ imported, failed }: TeamImportResult) {
  const [isOpen, setOpen] = useState(false)
  return (
    <div className="team-result">
      <p>
        <strong>{imported.length}</strong> imported
        {failed.length > 0 && (
          <>
            , <strong>{failed.length}</strong> failed
          </>
        )}
      </p>
      {imported.length > 0 && (
        <Fold title="Imported agents" open={isOpen} onToggle={setOpen}>
          {imported.map(({ discoveredId, name, department }) => (
            <p key={discoveredId}>
              {name} → {department}
            </p>
          ))}
        </Fold>
      )}
      {failed.length > 0 && (
        <Note tone="warn">
          <strong>Failed</strong>
          {failed.map(({ discoveredId, name, error }) => (
            <p key={discoveredId}>
              <strong>{name}</strong> — {error}
            </p>
          ))}
        </Note>
      )}
    </div>
  )
}

function ErrorStage({ usePicker }: { usePicker: TeamPicker }) {
  const error = usePicker((state) => state.error)
  return (
    <Note tone="warn">
      <strong>Import failed</strong>
      <p className="team-error">{error || 'Import failed'}</p>
    </Note>
  )
}
