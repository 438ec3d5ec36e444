/*
 * Shows the folder of the active tab on a button and opens a menu to change it. A folder comes
 * from the recent ones or from the system's dialog, and both ways go through `workIn`, which
 * remembers it before handing it to the session store. Going back to Home sets the directory
 * directly and so adds nothing to the recent folders. The button and the menu's heading follow the
 * store.
 */
import { useState } from 'react'
import { abovePicker, icons, Menu, MenuDivider, MenuRow, OneLine, PickerButton, usePopUp } from '../../kit/index.ts'
import { answerOf } from '../../state/session/bridge-answer.ts'
import { isInProject } from '../../state/session/changes.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { useSessionStore } from '../../stores.ts'
import { folderName } from '../tabs/recent-conversations.ts'
import { getRecentDirs, pushRecentDir } from './recent-dirs.ts'
import './working-directory-button.css'

/**
 * A function, so that `localStorage` is touched when the recent folders are read or written and
 * not when the module loads.
 */
const storage = () => localStorage

/** In which folder the tab works. */
export function WorkingDirectoryButton() {
  const { trigger, popUp } = usePopUp()
  const tab = useSessionStore(activeTab)
  const homePath = useSessionStore((state) => state.staticInfo?.homePath) ?? '~'
  const [isChoosing, setChoosing] = useState(false)
  const { setBaseDirectory } = useSessionStore.getState()

  const isHome = useSessionStore((state) => !tab || !isInProject(state, tab))
  // `||` also lets an empty directory fall back to the home path.
  const current = tab?.workingDirectory || homePath
  const workIn = (dir: string) => {
    pushRecentDir(storage, dir, homePath)
    setBaseDirectory(dir)
  }
  const choose = async () => {
    // The menu stays open during the dialog, so a second press could otherwise open another one.
    if (isChoosing) return
    setChoosing(true)
    const chosen = await answerOf(tarvio.selectDirectory())
    // `setBaseDirectory` is given no tab, and the user may have switched tabs while the dialog was
    // open. `tab` is still the one from the time of the press; if another is active now, the
    // chosen folder is dropped.
    const isSameTab = useSessionStore.getState().activeTabId === tab?.id
    if (chosen && isSameTab) workIn(chosen)
    setChoosing(false)
    popUp.onClose()
  }
  const Glyph = isHome ? icons.home : icons.folder
  return (
    <>
      <PickerButton
        {...trigger}
        picture={<Glyph size={14} />}
        label={(!isHome && folderName(current)) || 'Home'}
        title={
          isHome ? 'Working from Home directory. Click to pick a project.' : `Working from ${current}. Click to change.`
        }
      />
      <Menu
        {...popUp}
        label="Working directory"
        width={260}
        place={abovePicker}
        heading={
          <div className="working-directory-current">
            <h3>Current</h3>
            <OneLine>{isHome ? 'Home (no project)' : current}</OneLine>
          </div>
        }
      >
        <MenuDivider />
        <RecentDirs except={[current, homePath, '~']} onChoose={workIn} />
        <MenuRow
          icon={icons.folder}
          label={isChoosing ? 'Choosing…' : 'Choose a project folder'}
          disabledBecause={isChoosing ? 'Choose the folder in the window that has opened' : undefined}
          keepsOpen
          onChoose={() => void choose()}
        />
        <MenuRow
          icon={icons.home}
          label="Use Home (no project)"
          checked={isHome}
          disabledBecause={isHome ? 'The tab works there already' : undefined}
          onChoose={() => setBaseDirectory(homePath)}
        />
      </Menu>
    </>
  )
}

/** Read anew each time the menu opens. */
function RecentDirs({ except, onChoose }: { except: string[]; onChoose: (dir: string) => void }) {
  // The current folder is in the heading and Home has its own row. With /a/b as the current
  // folder, the recent /a/b and /a/c leave just /a/c.
  const dirs = getRecentDirs(storage).filter((dir) => !except.includes(dir))
  // Returning nothing also leaves out the closing divider, which would otherwise follow directly
  // on the one above the list.
  if (!dirs.length) return null
  return (
    <>
      {dirs.map((dir) => (
        <MenuRow
          key={dir}
          icon={icons.folder}
          label={folderName(dir) ?? dir}
          title={dir}
          onChoose={() => onChoose(dir)}
        />
      ))}
      <MenuDivider />
    </>
  )
}
