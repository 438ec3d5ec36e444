/*
 * Offers a rollback for one change, asks for confirmation, and then has the store carry it out.
 * The local state goes from idle to asking to busy and back to idle, and the dialog is open only
 * while asking. A failure stays beside the button until the next attempt.
 */
import { useState } from 'react'
import { ConfirmDialog, IconButton, icons } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'

type RollbackButtonProps = {
  agentId: string
  /**
   * The name goes to the store, while the title is only shown.
   */
  skill: { name: string; title: string }
  /** Null when there was no text before. */
  targetVersion: number | null
  isLatestForSkill: boolean
}

/** Puts back the text from before a change. */
export function RollbackButton({ agentId, skill, targetVersion, isLatestForSkill }: RollbackButtonProps) {
  const { useSkills } = useAgentsPage()
  const [state, setState] = useState<'idle' | 'asking' | 'busy'>('idle')
  const [error, setError] = useState<string | null>(null)
  // Would read "vnull" without a target version, but then the button is disabled and its tooltip
  // says something else.
  const question = `Roll back ${skill.title} to v${targetVersion}`
  const tooltip = isLatestForSkill ? `${question}.` : 'Rollback only available on the latest change.'
  const rollBack = async () => {
    setState('busy')
    setError(null)
    // The store answers with an error text, or null on success. The target cannot be null here,
    // since the disabled button keeps the dialog from opening.
    setError(await useSkills.getState().rollback(agentId, skill.name, targetVersion!))
    setState('idle')
  }
  return (
    <>
      {error !== null && (
        <small role="alert" title={error}>
          rollback failed
        </small>
      )}
      <IconButton
        place="row"
        icon={icons.undo}
        label={`Roll back ${skill.title}`}
        title={targetVersion === null ? 'No prior version to roll back to.' : tooltip}
        disabled={targetVersion === null || !isLatestForSkill || state === 'busy'}
        onClick={() => setState('asking')}
      />
      <ConfirmDialog
        open={state === 'asking'}
        title={`${question}?`}
        verb="Roll back"
        onConfirm={() => void rollBack()}
        onCancel={() => setState('idle')}
      >
        This is itself reversible.
      </ConfirmDialog>
    </>
  )
}
