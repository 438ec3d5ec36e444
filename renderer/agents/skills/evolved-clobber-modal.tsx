/*
 * Shows a warning for as long as the store's evolvedClobber is set, which happens when a save
 * meets a skill of evolved origin. Closing, the backdrop, Escape and "Keep evolved" all end in
 * keepEvolved, while takeUpstream goes on with the save. Progress and errors come from the same
 * store, so the dialog holds no state of its own.
 */
import { Badge, Button, icons, Modal, Note } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { evolvedAgo } from './change-ages.ts'

/** Asks before the user's text replaces what the agent has improved itself. */
export function EvolvedClobberModal() {
  const { useSkills, recentChangesPanel } = useAgentsPage()
  const clobber = useSkills((state) => state.evolvedClobber)
  const isSaving = useSkills((state) => state.isSaving)
  const error = useSkills((state) => state.dialogError)
  // Stands below the hooks because React needs them to run in the same order on each render.
  if (!clobber) return null
  const { skillName, evolvedAt, existingVersion } = clobber
  const { keepEvolved, takeUpstream } = useSkills.getState()
  const viewHistory = () => {
    keepEvolved()
    const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth'
    // Waits for the next frame, after keepEvolved has changed the store; without a mounted panel
    // nothing scrolls.
    requestAnimationFrame(() => recentChangesPanel.current?.scrollIntoView({ behavior, block: 'center' }))
  }
  return (
    <Modal
      width={460}
      icon={<icons.warning size={18} color="var(--tarvio-status-error)" />}
      title="Your edit would overwrite an evolved skill"
      onClose={keepEvolved}
      onBackdropClick={keepEvolved}
      onEscape={keepEvolved}
      footer={
        <div className="agents-dialog-footer">
          <Button icon={icons.history} onClick={viewHistory}>
            View history
          </Button>
          <Button onClick={keepEvolved}>Keep evolved</Button>
          <Button kind="destroy" icon={icons.onward} busy={isSaving && 'Saving…'} onClick={() => void takeUpstream()}>
            Take upstream
          </Button>
        </div>
      }
    >
      <strong>{skillName}</strong> was last evolved by the agent {evolvedAgo(evolvedAt)}. Saving your edit will
      overwrite the evolved version.
      {existingVersion && (
        <p>
          <Badge>evolved version: {existingVersion}</Badge>
        </p>
      )}
      {error && <Note tone="warn">{error}</Note>}
    </Modal>
  )
}
