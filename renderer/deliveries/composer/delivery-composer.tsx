/*
 * Shows the modal in which one delivery is written. The draft store passed in holds the fields,
 * the progress and the errors; edits of recipient, title and body go back through `write`. The
 * recipient is looked up in the agent list on each render, so that `send` gets the row as listed
 * now and not the copy kept in the draft. Closing is left to the caller and does not touch the
 * draft.
 */
import { useEffect } from 'react'
import { Button, Field, FieldGroup, Modal, Note, SelectField, TextArea } from '../../kit/index.ts'
import { useTarvioAgents } from '../../org/index.ts'
import { AttachmentUploader } from './attachment-uploader.tsx'
import { canSend, type DeliveryDraft } from './delivery-draft.ts'
import './delivery-composer.css'

const TITLES = { reply: 'Reply', forward: 'Forward' }

/** The user writes to one agent. */
export function DeliveryComposer({ useDraft, onClose }: { useDraft: DeliveryDraft; onClose: () => void }) {
  const { agents } = useTarvioAgents()
  const draft = useDraft()
  const { mode, to, title, body, sending, error } = draft
  const { write, send } = useDraft.getState()
  const [first] = agents
  // The agents may arrive after the first render, so the first of them becomes the recipient as
  // soon as it is there. The draft is read afresh, so that the recipient of a reply or a choice
  // made meanwhile is kept.
  useEffect(() => {
    if (first && !useDraft.getState().to) write({ to: first })
  }, [first, write, useDraft])
  // Undefined if the draft's agent is not listed. The select then gets an extra option for it, and
  // the message goes out with the id but without name and color.
  const recipient = agents.find(({ id }) => id === to?.id)
  return (
    <Modal
      width={520}
      backdrop="dim"
      title={mode ? TITLES[mode] : 'New delivery'}
      onClose={onClose}
      onBackdropClick={onClose}
      onEscape={() => {}} // a stray key must not drop what was written
      footer={
        <>
          <Button disabled={sending} onClick={onClose}>
            Cancel
          </Button>
          <Button
            kind="primary"
            disabled={!canSend(draft)}
            busy={sending && 'Sending…'}
            onClick={() => void send(recipient)}
          >
            Send
          </Button>
        </>
      }
    >
      <div className="delivery-composer">
        <SelectField
          label="To"
          value={to?.id ?? ''}
          onChange={({ target }) => write({ to: agents.find(({ id }) => id === target.value) ?? to })}
        >
          {to && !recipient && <option value={to.id}>{to.name || to.id}</option>}
          {!to && <option value="">No agents available</option>}
          {agents.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </SelectField>
        <Field
          label="Title"
          placeholder="Short summary"
          value={title}
          onChange={({ target }) => write({ title: target.value })}
        />
        <TextArea
          label="Body"
          placeholder="Details (markdown supported)"
          rows={5}
          autoFocus={mode === 'reply'}
          value={body}
          onChange={({ target }) => write({ body: target.value })}
        />
        <FieldGroup label="Attachments">
          <AttachmentUploader useDraft={useDraft} />
        </FieldGroup>
        {error && <Note tone="warn">{error}</Note>}
      </div>
    </Modal>
  )
}
