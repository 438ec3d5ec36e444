/*
 * Mounts the dialog that the store's dialog.kind asks for, at most one of the three, and beside
 * them the overwrite warning, which follows its own store field and can therefore appear while the
 * write dialog stays open.
 */
import { useAgentsPage } from '../agents-page-context.ts'
import { EvolvedClobberModal } from './evolved-clobber-modal.tsx'
import { LibraryPicker } from './library-picker.tsx'
import { UploadSkill } from './upload-skill.tsx'
import { WriteSkill } from './write-skill.tsx'
import './skills.css'

export function SkillDialogs() {
  const { useSkills } = useAgentsPage()
  const dialog = useSkills((state) => state.dialog)
  return (
    <>
      {dialog?.kind === 'write' && <WriteSkill dialog={dialog} />}
      {dialog?.kind === 'upload' && <UploadSkill agentName={dialog.agent.name} />}
      {dialog?.kind === 'library' && <LibraryPicker agentName={dialog.agent.name} />}
      <EvolvedClobberModal />
    </>
  )
}
