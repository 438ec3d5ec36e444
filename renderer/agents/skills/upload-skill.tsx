/*
 * Draws the dialog through which an agent gets a skill from a Markdown file. A drop and the file
 * input both end in the same local function, which hands one file to the skills store. The store
 * also supplies the error text and the closing, so the dialog keeps no state of its own.
 */
import { DropZone, icons, Modal, Note, OneLine } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'

const REQUIREMENTS = [
  '.md file must contain skill name and description in YAML frontmatter',
  'Frontmatter format: name and description fields between --- markers',
  'Body below the frontmatter is the actual procedure',
]

/** A file that is chosen or dropped is taken at once. */
export function UploadSkill({ agentName }: { agentName: string }) {
  const { useSkills } = useAgentsPage()
  const error = useSkills((state) => state.dialogError)
  // `getState` reads the actions without subscribing, so of the store only a change of
  // `dialogError` redraws the dialog.
  const { closeAllSkillModals, handleSkillFileUpload } = useSkills.getState()
  // Takes the first file and leaves the rest: a drop of three files uploads one. A null or empty
  // list does nothing.
  const upload = (files: FileList | null) => {
    if (files?.[0]) void handleSkillFileUpload(files[0])
  }
  return (
    <Modal
      width={460}
      backdrop="blur"
      title="Upload skill"
      subtitle={<OneLine>for {agentName}</OneLine>}
      onClose={closeAllSkillModals}
      onBackdropClick={closeAllSkillModals}
      onEscape={closeAllSkillModals}
    >
      <div className="skill-form">
        <DropZone onDropped={({ files }) => upload(files)}>
          <label className="skill-file">
            <icons.upload size={24} />
            Drag and drop or click to upload
            <input
              type="file"
              accept=".md"
              onChange={({ currentTarget }) => {
                upload(currentTarget.files)
                currentTarget.value = '' // so that the same file can be chosen again
              }}
            />
          </label>
        </DropZone>
        {error && <Note tone="warn">{error}</Note>}
        <div>
          <strong>File requirements</strong>
          <ul>
            {REQUIREMENTS.map((line) => (
              <li key={line}>{line}</li>
            ))}
          </ul>
        </div>
      </div>
    </Modal>
  )
}
