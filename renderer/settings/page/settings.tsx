import { type ComponentType, type ReactNode, useEffect, useState } from 'react'
import { AddModels } from '../../chat/models/add-models.tsx'
import { Button, icons, Note, ScrollArea, SettingsRow, Switch, Tabs } from '../../kit/index.ts'
import { useThemeStore } from '../../state/theme.ts'
import { useLaunchAtLogin, useNavigationStore } from '../../stores.ts'
import { AutoLaunchToggle } from '../auto-launch-toggle.tsx'
import { ConnectionsPanel, MessagingBridgesCard } from '../messaging/index.ts'
import { AccountHeader } from './account-header.tsx'
import { BrowserExtensionCard } from './browser-extension-card.tsx'
import { CliCards } from './cli-cards.tsx'
import { MemoryImportPanel } from './memory-import-panel.tsx'
import { UpdateSettingsCard } from './update-settings-card.tsx'
import './settings.css'

const NAV_ITEMS: { id: string; label: string; Pane: ComponentType }[] = [
  { id: 'general', label: 'General', Pane: GeneralPane },
  { id: 'account', label: 'Account', Pane: AccountPane },
  { id: 'providers', label: 'AI Providers', Pane: ProvidersPane },
  { id: 'memory', label: 'Memory', Pane: MemoryPane },
  { id: 'connections', label: 'Connections', Pane: ConnectionsPane },
]

/** Everything that the user can set, on one page of the dashboard. */
export function Settings() {
  const [activeId, setActiveId] = useState(() => useNavigationStore.getState().pendingSettingsPane ?? 'general')
  useEffect(() => useNavigationStore.getState().setPendingSettingsPane(null), [])
  const { Pane } = NAV_ITEMS.find(({ id }) => id === activeId)!
  return (
    <ScrollArea className="settings">
      <div className="settings-columns">
        <h2>Settings</h2>
        <nav aria-label="Settings">
          {NAV_ITEMS.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              aria-current={id === activeId ? 'page' : undefined}
              onClick={() => setActiveId(id)}
            >
              {label}
            </button>
          ))}
        </nav>
        <div className="settings-pane">
          <Pane />
        </div>
      </div>
    </ScrollArea>
  )
}

function Section({ title, text, children }: { title: string; text?: string; children: ReactNode }) {
  return (
    <section>
      <h3>{title}</h3>
      {text && <p>{text}</p>}
      {children}
    </section>
  )
}

function GeneralPane() {
  const { themeMode, setThemeMode, expandedUI, setExpandedUI, soundEnabled, setSoundEnabled } = useThemeStore()
  const cannotLaunch = useLaunchAtLogin((state) => state.isImpossible)
  return (
    <>
      <Section title="Profile">
        <AccountHeader />
      </Section>
      <Section title="Appearance">
        <SettingsRow
          label="Theme"
          description="Match the operating system or pick a mode."
          control={
            <Tabs
              label="Theme"
              options={[
                { value: 'light', label: 'Light', icon: icons.light },
                { value: 'dark', label: 'Dark', icon: icons.dark },
                { value: 'system', label: 'System', icon: icons.screen },
              ]}
              value={themeMode}
              onChange={setThemeMode}
            />
          }
        />
        <SettingsRow
          label="Expanded interface"
          description="More breathing room in chat, agent cards, and side panels."
          control={<Switch checked={expandedUI} onChange={setExpandedUI} />}
        />
      </Section>
      <Section title="Notifications">
        <SettingsRow
          label="Sound effects"
          description="Subtle chimes when agents finish work or need attention."
          control={<Switch checked={soundEnabled} onChange={setSoundEnabled} />}
        />
      </Section>
      <Section title="Updates & startup">
        <AutoLaunchToggle />
        {cannotLaunch && <Note tone="warn">Not possible on this system</Note>}
        <UpdateSettingsCard />
      </Section>
    </>
  )
}

function AccountPane() {
  return (
    <Section title="Account">
      <AccountHeader />
    </Section>
  )
}

/** Here the messages about missing and refused keys send the user. */
function ProvidersPane() {
  const [isAddingApi, setAddingApi] = useState(false)
  return (
    <Section title="AI Providers">
      <SettingsRow
        label="API keys"
        description="Connect another provider, or paste a new key for one that refuses the old one."
        control={<Button onClick={() => setAddingApi(true)}>Add API</Button>}
      />
      <AddModels open={isAddingApi} onClose={() => setAddingApi(false)} />
    </Section>
  )
}

function MemoryPane() {
  return (
    <Section
      title="Memory"
      text="Bring memories from other AI assistants into Tarvio so it picks up where they left off."
    >
      <MemoryImportPanel />
    </Section>
  )
}

function ConnectionsPane() {
  return (
    <>
      <Section
        title="Connections"
        text="Tarvio runs on your own subscription with each provider. You only pay your existing plan — never extra tokens to us."
      >
        <CliCards />
      </Section>
      <Section
        title="Browser extension"
        text="Install the Tarvio extension in Chrome to let agents see and drive your tabs."
      >
        <BrowserExtensionCard />
      </Section>
      <Section
        title="Messaging bridges"
        text="Connect Telegram and WhatsApp so your phone can talk to your full Tarvio brain — every tool, every agent, every connected app."
      >
        <MessagingBridgesCard />
        <ConnectionsPanel hideBridgeStatus />
      </Section>
    </>
  )
}
