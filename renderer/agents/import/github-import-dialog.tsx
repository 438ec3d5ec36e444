/*
 * Draws the dialog for importing agents from a repository, entirely from the import store; the
 * components here keep no state of their own. While open it shows either the team picker or a form
 * for address and token. The form writes its fields straight into the store and starts the import
 * there, then shows what the store tells: scanning, a failure or lines of progress. The button and
 * the backdrop close through one action, Escape through another that also works during an import.
 */
import { Button, Field, icons, Modal, Note, SecretField, Spinner } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { GitHubTeamImportPicker } from './github-team-import-picker.tsx'
import { describeStage } from './progress-lines.ts'
import './import.css'

const URL_EXAMPLE = 'https://github.com/owner/repo'
const TOKEN_HINT = 'Typing a new token replaces the saved one. Stored encrypted via the OS keychain.'

export function GitHubImportDialog() {
  const { useImport } = useAgentsPage()
  const isOpen = useImport((state) => state.isOpen)
  const stage = useImport((state) => state.stage)
  if (!isOpen) return null
  // The stages other than "team-picker" share the form, so the address stays in view from typing
  // to the end of a single import. The picker's own store comes with the stage.
  return stage.kind === 'team-picker' ? <GitHubTeamImportPicker usePicker={stage.usePicker} /> : <AddressForm />
}

function AddressForm() {
  const { useImport } = useAgentsPage()
  // Called without a selector, so the form draws again on any change in the store.
  const { stage, url, token, hasToken, busy } = useImport()
  // The actions do not change, so they are read from `getState` without a subscription.
  const { closeGitHubImport, leave, runGitHubImport, tryAnother } = useImport.getState()
  const isDiscovering = stage.kind === 'discovering'
  // `busy` is set during a single import and not during discovery, which is known by its stage.
  // Either one locks the fields, while the stage alone decides between "Discovering…" and
  // "Importing…".
  const isWorking = busy || isDiscovering
  return (
    <Modal
      width={480}
      backdrop="blur"
      icon={<icons.gitHub size={18} />}
      title="Import agent from GitHub"
      subtitle="Pulls SKILL.md files and sops/ into the new agent"
      onClose={closeGitHubImport}
      onBackdropClick={closeGitHubImport}
      onEscape={leave} // also out of an import that does not end
      footer={
        <>
          <Button disabled={isWorking} onClick={closeGitHubImport}>
            Close
          </Button>
          <Button
            kind="primary"
            icon={icons.gitHub}
            disabled={!url.trim()}
            busy={isWorking && (isDiscovering ? 'Discovering…' : 'Importing…')}
            onClick={() => void runGitHubImport()}
          >
            Import
          </Button>
        </>
      }
    >
      <div className="github-import">
        <Field
          label="GitHub URL"
          placeholder={URL_EXAMPLE}
          spellCheck={false}
          autoFocus
          disabled={isWorking}
          value={url}
          onChange={(event) => useImport.setState({ url: event.target.value })}
        />
        <div>
          <SecretField
            label={`Personal access token ${hasToken ? '(saved)' : '(optional)'}`}
            placeholder={
              hasToken ? '••••••••  (using saved token)' : 'ghp_… (bumps 60/hr → 5000/hr, unlocks private repos)'
            }
            hint={TOKEN_HINT}
            disabled={isWorking}
            value={token}
            onChange={(event) => useImport.setState({ token: event.target.value })}
          />
          {hasToken && (
            <Button kind="text" disabled={busy} onClick={() => void useImport.getState().clearStoredGitHubToken()}>
              Remove saved token
            </Button>
          )}
        </div>
        {isDiscovering && <Note icon={Spinner}>Scanning repo for agents…</Note>}
        {stage.kind === 'discovery-error' && (
          <>
            <Note tone="caution">{stage.message}</Note>
            <Button onClick={tryAnother}>Try another repo</Button>
          </>
        )}
        <ProgressLines />
      </div>
    </Modal>
  )
}

/**
 * Draws the statuses of a single import, oldest first, as the store adds new ones at the end. One
 * that is neither done nor failed gets the spinner, and before the first there is no list at all.
 */
function ProgressLines() {
  const { useImport } = useAgentsPage()
  const progress = useImport((state) => state.progress)
  if (progress.length === 0) return null
  return (
    <ol className="import-progress" aria-live="polite">
      {progress.map((status, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines are only added.
        <li key={index} data-state={status.state}>
          {status.state === 'error' && <icons.failed size={14} />}
          {status.state === 'done' && <icons.check size={14} weight="bold" />}
          {status.state !== 'error' && status.state !== 'done' && <Spinner size={14} />}
          <span>{describeStage(status)}</span>
        </li>
      ))}
    </ol>
  )
}
