/*
 * Asks for the name and address of an MCP server, with optional OAuth details, and hands them to
 * the `tarvio` bridge. The four texts live in one state object that `bind` ties to the inputs, and
 * `useAttempt` supplies the busy state and the error shown around the request.
 */
import { useState } from 'react'
import { Button, Field, Fold, Modal, Note, SecretField } from '../../kit/index.ts'
import { useAttempt } from './use-attempt.ts'
import './connector-dialogs.css'

export function AddCustomConnectorModal({ onClose, onAdded }: { onClose: () => void; onAdded: () => void }) {
  const [fields, setFields] = useState({ name: '', url: '', oauthClientId: '', oauthClientSecret: '' })
  const [isAdvanced, setAdvanced] = useState(false)
  const { busy, error, attempt } = useAttempt()
  // Relies on the order of the keys in the initial state: name, address, client id, secret.
  // Reordering them there would swap the values here without an error. After trimming, a name of
  // spaces counts as empty and keeps the button disabled.
  const [name = '', url = '', oauthClientId, oauthClientSecret] = Object.values(fields).map((text) => text.trim())
  const bind = (field: keyof typeof fields) => ({
    value: fields[field],
    // Overwriting a key that is already there keeps its place, so the order read above holds after
    // each edit.
    onChange: ({ target }: { target: HTMLInputElement }) => setFields({ ...fields, [field]: target.value }),
  })
  const add = () => {
    // An empty OAuth text leaves its key out altogether, since spreading an empty string adds
    // nothing.
    const server = {
      name,
      url,
      transport: 'streamable-http' as const,
      ...(oauthClientId && { oauthClientId }),
      ...(oauthClientSecret && { oauthClientSecret }),
    }
    const texts = { failed: 'Connection failed', broken: 'Unexpected error' }
    // `onAdded` runs whatever `isShown` says, so the caller learns of the new server either way;
    // closing depends on it.
    void attempt(tarvio.customMcpAdd(server), texts, (isShown) => {
      onAdded()
      if (isShown) onClose()
    })
  }
  return (
    <Modal
      title="Add custom connector"
      subtitle="Connect to any MCP server to add its tools to all Tarvio models."
      backdrop="blur"
      onBackdropClick={onClose}
      onEscape={onClose}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button kind="primary" disabled={!name || !url} busy={busy && 'Connecting...'} onClick={add}>
            Add
          </Button>
        </>
      }
    >
      <div className="connector-dialog">
        <Field label="Name" autoFocus {...bind('name')} />
        <Field label="Remote MCP server URL" inputMode="url" spellCheck={false} {...bind('url')} />
        <Fold title="Advanced settings" open={isAdvanced} onToggle={setAdvanced}>
          <div className="connector-dialog">
            <Field label="OAuth Client ID (optional)" spellCheck={false} {...bind('oauthClientId')} />
            <SecretField label="OAuth Client Secret (optional)" {...bind('oauthClientSecret')} />
          </div>
        </Fold>
        <p>Only use connectors from developers you trust. Tarvio cannot verify that tools will work as intended.</p>
        {error && <Note tone="warn">{error}</Note>}
      </div>
    </Modal>
  )
}
