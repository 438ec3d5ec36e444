/*
 * Draws the header's menu button and the menu behind it, with the account on top and below it
 * switches, links to the settings and orbs, a language list and the way out. The switches for
 * width, theme and screen sharing read their value from a store and write it back there, so the
 * menu holds no copy. Only what matters to the menu alone, such as a change that is still running,
 * is kept in the components. The account row and the Settings row can both lead to openSettings.
 */
import { useState } from 'react'
import { canChatBeWider } from '../framed.ts'
import { Avatar, Flyout, IconButton, icons, Menu, MenuDivider, MenuRow, OneLine, usePopUp } from '../kit/index.ts'
import { OrbIcon } from '../shell/toolbar-icons.tsx'
import { signOut } from '../sign-in/sign-out.ts'
import { useThemeStore } from '../state/theme.ts'
import { useHostedSignIn, useNavigationStore, useSessionStore } from '../stores.ts'
import { useAccountIdentity } from './account-identity.ts'
import './settings-popover.css'

/** Who is signed in, and the settings that are wanted most often. */
export function SettingsPopover() {
  const { trigger, popUp } = usePopUp()
  const isExpanded = useSessionStore((state) => state.isExpanded)
  // Taken without subscribing: an action does not change, so there is nothing to draw again for.
  const { closeBrowserPanel } = useSessionStore.getState()
  const { expandedUI, setExpandedUI, themeMode, setThemeMode } = useThemeStore()
  const toggle = () => {
    // popUp.open is still the value from before this click, so the browser panel is closed only
    // when the menu is about to open, not when it closes.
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
        <MenuDivider />
        <MenuRow icon={icons.settings} label="Settings" onChoose={openSettings} />
        <MenuRow icon={OrbIcon} label="Orbs" onChoose={useSessionStore.getState().toggleOrbManager} />
        <LanguageList />
        <MenuDivider />
        <MenuRow icon={icons.signOut} label="Log out" danger onChoose={() => void signOut()} />
      </Menu>
    </>
  )
}

/**
 * Shows the name, else the email, else that nobody is signed in. The email gets a second line only
 * when a name stands above it, so it never appears twice.
 */
function Account({ closeMenu }: { closeMenu: () => void }) {
  const { name, email, picture, initial } = useAccountIdentity()
  const isHosted = useHostedSignIn((state) => Boolean(state.user))
  const content = (
    <>
      <Avatar of="account" size={28} initials={initial} picture={picture} />
      <span>
        <OneLine>{name ?? email ?? 'Not signed in'}</OneLine>
        {name && email && <OneLine>{email}</OneLine>}
      </span>
    </>
  )
  // With neither a hosted user nor an email there is no account to manage, so the row is plain
  // text and not a button.
  if (!isHosted && !email) return <div className="settings-account">{content}</div>
  const manage = () => {
    closeMenu() // or the profile's first Escape would go to the menu behind it
    // A hosted account is managed in Clerk's own profile window, any other on the settings page.
    if (isHosted) useHostedSignIn.getState().clerk?.openUserProfile()
    else openSettings()
  }
  return (
    <button
      type="button"
      role="menuitem"
      tabIndex={-1}
      className="settings-account"
      title="Manage account"
      onClick={manage}
    >
      {content}
    </button>
  )
}

/**
 * Reads both stores at the moment of the click, so it works outside a component and needs no
 * subscription.
 */
function openSettings() {
  const { marketplaceOpen, toggleMarketplace } = useSessionStore.getState()
  useNavigationStore.getState().setActivePage('settings')
  // The store offers only a toggle: called while the panel is already open, it would close it. In
  // that case changing the page is enough.
  if (!marketplaceOpen) toggleMarketplace()
}

/**
 * The menu lists these in the order written here.
 */
const LANGUAGES = {
  en: 'English (United States)',
  fr: 'Français (France)',
  de: 'Deutsch (Deutschland)',
  hi: 'हिन्दी (भारत)',
  id: 'Indonesia (Indonesia)',
  it: 'Italiano (Italia)',
  ja: '日本語 (日本)',
  ko: '한국어(대한민국)',
  pt: 'Português (Brasil)',
  'es-la': 'Español (Latinoamérica)',
  es: 'Español (España)',
}

/** There is one language so far: what is chosen here changes nothing. */
function LanguageList() {
  // Held in this component alone, so the choice is lost once it unmounts.
  const [chosen, setChosen] = useState('en')
  return (
    <Flyout icon={icons.language} label="Language" width={230} maxHeight={380}>
      {Object.entries(LANGUAGES).map(([code, label]) => (
        <MenuRow key={code} label={label} checked={code === chosen} keepsOpen onChoose={() => setChosen(code)} />
      ))}
    </Flyout>
  )
}

const NOT_POSSIBLE = 'Not possible on this system'

/** Not every system can do it; that shows only when it is tried. */
function GhostModeRow() {
  // Subscribed, so a change made elsewhere shows here too.
  const ghostMode = useSessionStore((state) => state.ghostMode)
  const { setGhostMode } = useSessionStore.getState()
  const [isPending, setPending] = useState(false)
  const [isImpossible, setImpossible] = useState(false)
  const change = async () => {
    // A second click while the first is under way is ignored; it would ask for the same value
    // again, or undo what was just asked for.
    if (isPending) return
    setPending(true)
    await setGhostMode(!ghostMode)
    setPending(false)
    // ghostMode is still the value from before the click, while the store holds the outcome. Off
    // before and off now means that turning it on failed, and the hint appears. On before gives
    // false at once, so turning it off clears the hint.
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
