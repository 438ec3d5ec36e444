import { useEffect, useState } from 'react'
import { Avatar, IconButton, icons, Menu, MenuDivider, MenuRow, OneLine, usePopUp } from '../kit/index.ts'
import { canChatBeWider } from '../shell/window/framed.ts'
import { signOut } from '../sign-in/sign-out.ts'
import { useThemeStore } from '../state/theme.ts'
import { useHostedSignIn, useLaunchAtLogin, useSessionStore } from '../stores.ts'
import './settings-popover.css'

/** Who is signed in, and the settings that are wanted most often. */
export function SettingsPopover() {
  const { trigger, popUp } = usePopUp()
  const isExpanded = useSessionStore((state) => state.isExpanded)
  const { closeBrowserPanel } = useSessionStore.getState()
  const { expandedUI, setExpandedUI, themeMode, setThemeMode } = useThemeStore()
  const toggle = () => {
    if (!popUp.open) closeBrowserPanel()
    trigger.onClick()
  }
  return (
    <>
      <IconButton {...trigger} place="header" icon={icons.menu} label="Menu" onClick={toggle} />
      <Menu
        {...popUp}
        label="Menu"
        heading={<Account closeMenu={popUp.onClose} />}
        width={260}
        place={{ side: isExpanded ? 'below' : 'above', align: 'end', gap: 6, room: 380 }}
      >
        {canChatBeWider() && (
          <MenuRow
            icon={icons.width}
            label="Full width"
            switched={expandedUI}
            onChoose={() => setExpandedUI(!expandedUI)}
          />
        )}
        <MenuRow
          icon={icons.dark}
          label="Dark theme"
          switched={themeMode === 'dark'}
          onChoose={() => setThemeMode(themeMode === 'dark' ? 'light' : 'dark')}
        />
        <GhostModeRow />
        <LaunchAtLoginRow />
        <MenuDivider />
        <MenuRow icon={icons.signOut} label="Log out" danger onChoose={() => void signOut()} />
      </Menu>
    </>
  )
}

function Account({ closeMenu }: { closeMenu: () => void }) {
  const account = useSessionStore((state) => state.staticInfo)
  const isHosted = useHostedSignIn((state) => Boolean(state.user))
  const title = account?.name || account?.email
  const content = (
    <>
      <Avatar of="account" size={28} initials={title?.charAt(0).toUpperCase() ?? '?'} picture={account?.pictureUrl} />
      <span>
        <OneLine>{title ?? 'Not signed in'}</OneLine>
        {account?.name && account.email && <OneLine>{account.email}</OneLine>}
      </span>
    </>
  )
  if (!isHosted) return <div className="settings-account">{content}</div>
  const openProfile = () => {
    closeMenu() // or the profile's first Escape would go to the menu behind it
    useHostedSignIn.getState().clerk?.openUserProfile()
  }
  return (
    <button
      type="button"
      role="menuitem"
      tabIndex={-1}
      className="settings-account"
      title="Manage account"
      onClick={openProfile}
    >
      {content}
    </button>
  )
}

const NOT_POSSIBLE = 'Not possible on this system'

/** Stands here as long as there is no page of settings: the app opens at login unless the user turns it off. */
function LaunchAtLoginRow() {
  const { enabled, isImpossible, read, set } = useLaunchAtLogin()
  useEffect(() => void read(), [read])
  return (
    <MenuRow
      icon={icons.screen}
      label="Launch at login"
      hint={isImpossible && NOT_POSSIBLE}
      switched={enabled === true}
      onChoose={() => void set(!enabled)}
    />
  )
}

/** Not every system can do it; that shows only when it is tried. */
function GhostModeRow() {
  const ghostMode = useSessionStore((state) => state.ghostMode)
  const { setGhostMode } = useSessionStore.getState()
  const [isPending, setPending] = useState(false)
  const [isImpossible, setImpossible] = useState(false)
  const change = async () => {
    if (isPending) return
    setPending(true)
    await setGhostMode(!ghostMode)
    setPending(false)
    setImpossible(!ghostMode && !useSessionStore.getState().ghostMode)
  }
  return (
    <MenuRow
      icon={icons.hidden}
      label="Hide from screen share"
      title={
        ghostMode
          ? 'Tarvio is hidden from screenshots and screen shares.'
          : 'Hide Tarvio from screenshots and screen shares.'
      }
      hint={isImpossible && NOT_POSSIBLE}
      switched={ghostMode}
      onChoose={() => void change()}
    />
  )
}
