/*
 * A header button with a menu of stored conversations, any of which can be resumed in a tab. The
 * list is loaded anew at each opening, and the rows wait until loading ends. Each row passes the
 * conversation's id, a tab title and a folder to the session store.
 */
import { IconButton, icons, Loading, Menu, MenuRow, usePopUp } from '../../kit/index.ts'
import { activeTab } from '../../state/session-selectors.ts'
import { useRecentConversations, useSessionStore } from '../../stores.ts'
import { formatTimeAgo } from './format-time-ago.ts'
import { folderName, projectPathOf, resumedTitle } from './recent-conversations.ts'

export function HistoryPicker() {
  const { trigger, popUp } = usePopUp()
  const { conversations, loading, load } = useRecentConversations()
  const isExpanded = useSessionStore((state) => state.isExpanded)
  // Stands in for the folder of a conversation that has none recorded, in the row's hint as well
  // as on resuming.
  const activeFolder = useSessionStore((state) => projectPathOf(activeTab(state), state))
  const { closeBrowserPanel, resumeSession } = useSessionStore.getState()
  const toggle = () => {
    // This still tells the state before the click, so the panel is closed and the list loaded only
    // on opening. The trigger's own handler must run in both cases, since this one replaces it on
    // the button.
    if (!popUp.open) {
      closeBrowserPanel()
      void load()
    }
    trigger.onClick()
  }
  return (
    <>
      <IconButton {...trigger} place="header" icon={icons.history} label="Resume a previous session" onClick={toggle} />
      <Menu
        {...popUp}
        label="Recent sessions"
        heading="Recent sessions"
        width={280}
        place={{ side: isExpanded ? 'below' : 'above', align: 'end', gap: 6 }}
        maxHeight={isExpanded ? undefined : 220}
      >
        {loading && <Loading text="Loading..." />}
        {!loading && conversations.length === 0 && <Loading text="No previous sessions found" />}
        {!loading &&
          conversations.map(({ id, title, updatedAt, folder = activeFolder }) => {
            // Null for a path such as "/". The hint then holds the age alone, and an untitled row
            // shows the first eight characters of its id.
            const name = folderName(folder)
            return (
              <MenuRow
                key={id}
                icon={icons.chat}
                label={title || name || id.slice(0, 8)}
                hint={[formatTimeAgo(new Date(updatedAt).toISOString()), name].filter(Boolean).join(' · ')}
                onChoose={() => void resumeSession(id, resumedTitle(title, name), folder)}
              />
            )
          })}
      </Menu>
    </>
  )
}
