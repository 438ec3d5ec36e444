/*
 * Lists an agent's own skills from the store, with buttons to edit and delete each one and a menu
 * for adding more. Editing and three of the menu's entries go through store actions that open
 * dialogs rendered elsewhere, while deletion is confirmed here with local state. Rows show
 * titleOf(skill), but the actions work with the stored name, and the two can differ.
 */
import { useState } from 'react'
import type { AgentSkillRecord } from '../../../window-bridge/agent-skills.ts'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import {
  Button,
  ConfirmDialog,
  IconButton,
  icons,
  ListRow,
  Menu,
  MenuRow,
  SectionHeading,
  usePopUp,
} from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'
import { titleOf } from './skill-markdown.ts'

/** What the agent looks up before it looks in the library that all share. */
export function SkillsSection({ agent }: { agent: AgentStatusRow }) {
  const { useSkills } = useAgentsPage()
  // The fallback stands outside the selector: inside, it would return a new array on each call,
  // which a hook that compares by identity takes for a change.
  const skills = useSkills(({ agentSkills }) => agentSkills[agent.id]) ?? []
  const { openEditSkillModal, deleteAgentSkill } = useSkills.getState()
  // Holds the whole record, since it both opens the dialog and supplies its title and the name to
  // delete.
  const [deleting, setDeleting] = useState<AgentSkillRecord | null>(null)
  const remove = () => {
    // Closes the dialog at once. The next line can still read the record, because setting state
    // does not alter the variable of the current render.
    setDeleting(null)
    // Passes the stored name, not the title: a skill shown as "日报" may be stored as
    // "skill-5e1f0a".
    void deleteAgentSkill(agent.id, deleting!.name)
  }
  return (
    <section className="agent-skills" aria-label="Skills & SOPs">
      <SectionHeading
        title={`Skills & SOPs (${skills.length})`}
        description="The agent can pull from your full skill library — these are the ones it prioritizes first."
        action={<AddSkillMenu agent={agent} />}
      />
      {skills.length === 0 && <p>No skills yet.</p>}
      {skills.map((skill) => (
        <ListRow
          key={skill.filename}
          picture={<icons.textFile size={16} />}
          title={titleOf(skill)}
          detail={skill.description}
          actions={
            <>
              <IconButton
                place="row"
                icon={icons.edit}
                label="Edit"
                onClick={() => void openEditSkillModal(agent, skill.name)}
              />
              <IconButton
                place="row"
                icon={icons.remove}
                label="Delete"
                tone="danger"
                onClick={() => setDeleting(skill)}
              />
            </>
          }
        />
      ))}
      <ConfirmDialog
        open={deleting !== null}
        title={deleting && `Delete skill "${titleOf(deleting)}"?`}
        verb="Delete"
        onConfirm={remove}
        onCancel={() => setDeleting(null)}
      >
        The agent works without it from now on.
      </ConfirmDialog>
    </section>
  )
}

/**
 * Creating with AI comes from the page context, not from the skills store like the other three
 * entries. The trigger props and the popUp props come from one usePopUp call, which ties the
 * button to its menu.
 */
function AddSkillMenu({ agent }: { agent: AgentStatusRow }) {
  const { useSkills, createSkillWithAI } = useAgentsPage()
  const { openWriteSkillModal, openLibraryPickerModal, openUploadSkillModal } = useSkills.getState()
  const { trigger, popUp } = usePopUp()
  return (
    <>
      <Button size="small" icon={icons.add} {...trigger}>
        Add skill
      </Button>
      <Menu {...popUp} label="Add skill" place={{ side: 'below', align: 'end', gap: 4 }}>
        <MenuRow icon={icons.working} label="Create with Tarvio AI" onChoose={() => createSkillWithAI(agent)} />
        <MenuRow icon={icons.edit} label="Write skill instructions" onChoose={() => openWriteSkillModal(agent)} />
        <MenuRow
          icon={icons.library}
          label="Add from your skill library"
          onChoose={() => void openLibraryPickerModal(agent)}
        />
        <MenuRow icon={icons.upload} label="Upload a skill" onChoose={() => openUploadSkillModal(agent)} />
      </Menu>
    </>
  )
}
