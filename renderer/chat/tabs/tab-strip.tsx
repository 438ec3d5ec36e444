/*
 * Lays out the chat tabs with the buttons for a new tab, the history and the settings. Tabs and
 * the active id come from the session store, and selecting, creating and closing go back to it.
 * While mounted, it also listens for the key that closes a tab.
 */
import { useEffect } from 'react'
import { isFramed } from '../../framed.ts'
import { ClosableTabs, IconButton, icons, Still } from '../../kit/index.ts'
import { SettingsPopover } from '../../settings/settings-popover.tsx'
import { useSessionStore } from '../../stores.ts'
import { ActivityIcon } from './activity-icon.tsx'
import { followCloseKey } from './close-key.ts'
import { HistoryPicker } from './history-picker.tsx'
import './tab-strip.css'

export function TabStrip() {
  const tabs = useSessionStore((state) => state.tabs)
  const activeTabId = useSessionStore((state) => state.activeTabId)
  const { selectTab, createTab, closeTab } = useSessionStore.getState()
  // Once is enough: the listener reads the tabs from the store at every key press, so it does not
  // go stale. The effect returns the function that removes it, or a second mount would close two
  // tabs with one press.
  useEffect(() => followCloseKey(useSessionStore, tarvio.platform === 'darwin'), [])
  /** The active tab folds the chat away to show what lies behind the window, if that can be seen. */
  const select = (id: string) => (id === activeTabId && isFramed() ? undefined : selectTab(id))
  return (
    <Still className="tab-strip">
      <ClosableTabs
        label="Chats"
        tabs={tabs.map((tab) => ({
          id: tab.id,
          title: tab.title,
          glyph: <ActivityIcon tab={tab} />,
          unread: tab.hasUnread,
        }))}
        activeId={activeTabId}
        onSelect={select}
        onClose={closeTab}
      />
      <IconButton place="header" icon={icons.add} label="New tab" onClick={createTab} />
      <HistoryPicker />
      <SettingsPopover />
    </Still>
  )
}
