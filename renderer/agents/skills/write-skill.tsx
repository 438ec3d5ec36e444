/*
 * Draws the form in which a skill is written or changed by hand. The dialog object from the store
 * supplies the starting texts, which are then copied into local state and edited there. Nothing
 * typed reaches the store until the primary button passes all fields to `saveSkillFromModal`;
 * error and saving state come back from the store.
 */
import { useState } from 'react'
import { Button, Field, Modal, Note, OneLine, TextArea } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import type { SkillDialog } from './agent-skills.ts'

/** Also for a skill that is there already. */
export function WriteSkill({ dialog }: { dialog: Extract<SkillDialog, { kind: 'write' }> }) {
  const { useSkills } = useAgentsPage()
  const error = useSkills((state) => state.dialogError)
  // While this is true the primary button gets the busy text; otherwise `busy` is plain false.
  const isSaving = useSkills((state) => state.isSaving)
  const { closeAllSkillModals, saveSkillFromModal } = useSkills.getState()
  // `dialog.fields` counts only at the first mount. A later change of the prop does not replace
  // what the user has typed, so another skill needs a fresh mount of this component.
  const [fields, setFields] = useState(dialog.fields)
  // A skill without an original name is a new one. Here this changes only the title and the button
  // text: the save call gets the fields alone, so the original name of a renamed skill has to come
  // from elsewhere than this call.
  const isNew = dialog.originalName === undefined
  return (
    <Modal
      width={560}
      backdrop="blur"
      title={isNew ? 'Write skill instructions' : 'Edit skill'}
      subtitle={<OneLine>for {dialog.agent.name}</OneLine>}
      onClose={closeAllSkillModals}
      onBackdropClick={closeAllSkillModals}
      onEscape={() => {}} // it must not reach the drawer below while something is written
      footer={
        <>
          <Button onClick={closeAllSkillModals}>Cancel</Button>
          <Button kind="primary" busy={isSaving && 'Saving…'} onClick={() => void saveSkillFromModal(fields)}>
            {isNew ? 'Create skill' : 'Save changes'}
          </Button>
        </>
      }
    >
      <div className="skill-form">
        <Field
          label="Skill name"
          placeholder="weekly-status-report"
          value={fields.name}
          autoFocus
          onChange={(event) => setFields({ ...fields, name: event.target.value })}
        />
        <TextArea
          label="Description"
          hint="Short summary the agent uses to decide if this skill applies. Be specific about when it should fire."
          placeholder="Generate weekly status reports from recent work. Use when asked for updates or progress summaries."
          value={fields.description}
          onChange={(event) => setFields({ ...fields, description: event.target.value })}
        />
        <div className="skill-procedure">
          <TextArea
            label="Instructions"
            hint="The full procedure. Loaded into the agent's context only when the skill is triggered."
            placeholder="Summarize my recent work in three sections: wins, blockers, and next steps. Keep the tone professional but not stiff..."
            rows={12}
            value={fields.body}
            onChange={(event) => setFields({ ...fields, body: event.target.value })}
          />
        </div>
        {error && <Note tone="warn">{error}</Note>}
      </div>
    </Modal>
  )
}
