/*
 * Shows the agent's working folder on a button and opens a menu to change it or to go back to
 * home. It reads the draft before the saved agent and writes through the drafts store, so a change
 * shows here before the agent itself has it.
 */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { folderName } from '../../chat/tabs/recent-conversations.ts'
import { abovePicker, icons, Menu, MenuRow, PickerButton, usePopUp } from '../../kit/index.ts'
import { useAgentsPage } from '../agents-page-context.ts'

/** In which folder the agent works. */
export function WorkingFolderMenu({ agent }: { agent: AgentStatusRow }) {
  const { useDrafts } = useAgentsPage()
  // `??` passes over a missing draft but not an empty one: after "Use home folder" the draft holds
  // '', which hides the saved folder and reads as home.
  const folder = useDrafts(({ drafts }) => drafts[agent.id]?.workingDirectory ?? agent.workingDirectory)
  const { chooseFolder, edit } = useDrafts.getState()
  const { trigger, popUp } = usePopUp()
  const Glyph = folder ? icons.folder : icons.home
  return (
    <>
      <PickerButton
        {...trigger}
        picture={<Glyph size={14} />}
        label={folder ? (folderName(folder) ?? folder) : 'Home'}
        title={folder ? `Works in ${folder}` : 'Works from home'}
      />
      <Menu {...popUp} label="Working folder" place={abovePicker}>
        <MenuRow
          icon={icons.folder}
          label={folder ? 'Change folder…' : 'Choose folder…'}
          onChoose={() => void chooseFolder(agent.id)}
        />
        {folder && (
          <MenuRow
            icon={icons.home}
            label="Use home folder"
            onChoose={() => edit(agent.id, { workingDirectory: '' })}
          />
        )}
      </Menu>
    </>
  )
}
