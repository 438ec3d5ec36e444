/*
 * Lists the store's library, narrowed by a search text that lives only in this component, and
 * installs the skill whose row is opened. The agent's name serves the subtitle alone:
 * installLibrarySkill receives just the entry, so the store itself has to know which agent is
 * meant. Errors and the name being installed come back through the store, and that one row is
 * inert meanwhile so that it cannot be chosen twice.
 */
import { useState } from 'react'
import { ListRow, Modal, Note, OneLine, SearchField } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'

/** Gives the agent one of the skills that the coding CLIs share. */
export function LibraryPicker({ agentName }: { agentName: string }) {
  const { useSkills } = useAgentsPage()
  const library = useSkills((state) => state.library)
  const error = useSkills((state) => state.dialogError)
  const installing = useSkills((state) => state.installingSkillName)
  const { closeAllSkillModals, installLibrarySkill } = useSkills.getState()
  const [search, setSearch] = useState('')
  // An empty or blank search becomes '', which each name includes, so the whole library shows.
  const wanted = search.trim().toLowerCase()
  // A skill without a description can still be found by its name.
  const shown = library.filter(
    ({ name, description }) =>
      name.toLowerCase().includes(wanted) || (description ?? '').toLowerCase().includes(wanted),
  )
  return (
    <Modal
      width={480}
      backdrop="blur"
      title="Add from your skill library"
      subtitle={<OneLine>for {agentName}</OneLine>}
      onClose={closeAllSkillModals}
      onBackdropClick={closeAllSkillModals}
      onEscape={closeAllSkillModals}
    >
      <div className="skill-form">
        <SearchField value={search} onChange={setSearch} placeholder="Search skills..." autoFocus />
        <p>Picked skills become Primary — the agent checks them first.</p>
        {error && <Note tone="warn">{error}</Note>}
        {library.length === 0 && <p>No skills installed in your library yet.</p>}
        {library.length > 0 && shown.length === 0 && <p>No skills match "{search}".</p>}
        <div>
          {shown.map((entry) => (
            <div key={entry.name} className="library-skill" inert={entry.name === installing}>
              <ListRow
                title={entry.name}
                detail={entry.description || undefined}
                onOpen={() => void installLibrarySkill(entry)}
              />
            </div>
          ))}
        </div>
      </div>
    </Modal>
  )
}
