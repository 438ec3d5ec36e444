/*
 * Puts the skills and the agents under one header with a count and shared buttons. Each tab
 * reports through a callback how many items it shows, and the panel displays the number of the
 * open tab. The skills tab stays mounted while it is hidden, whereas the agents tab is built anew
 * at each visit.
 */
import { useState } from 'react'
import { IconButton, icons, PanelPage, Tabs } from '../kit/index.ts'
import { useSessionStore } from '../stores.ts'
import { AgentsTab } from './agents-tab.tsx'
import { SkillsTab } from './skills-tab.tsx'
import './skills-marketplace-panel.css'

type Tab = 'skills' | 'agents'

const TABS: { value: Tab; label: string }[] = [
  { value: 'skills', label: 'Skills' },
  { value: 'agents', label: 'Agents' },
]

/** Skills, plugins and ready-made agents that the user can bring in. */
export function SkillsMarketplacePanel() {
  const [activeTab, setActiveTab] = useState<Tab>('skills')
  // The two counts are kept apart because the hidden skills tab can still report, and would
  // overwrite the number of the agents.
  const [skillCount, setSkillCount] = useState(0)
  const [agentCount, setAgentCount] = useState(0)
  // The loading state is that of the skills and must not hide the count of the agents. The hook
  // stands before the tab check because React needs the same hooks at every draw, and `&&` would
  // skip it.
  const isLoading = useSessionStore((state) => state.marketplaceLoading) && activeTab === 'skills'
  const { buildYourOwn, loadMarketplace, closeSkillsMarketplace } = useSessionStore.getState()
  const count = activeTab === 'skills' ? skillCount : agentCount
  // The selection is cleared before the tab changes, since it is that change which hides the
  // search field.
  const show = (tab: Tab) => {
    getSelection()?.removeAllRanges() // Chromium crashes when a field is hidden in which text is selected
    setActiveTab(tab)
  }
  return (
    <PanelPage label="Marketplace" className="marketplace">
      <header>
        <h2>Marketplace</h2>
        <Tabs label="What to look for" options={TABS} value={activeTab} onChange={show} />
        <span className="marketplace-count" role="status">
          {!isLoading && `${count} result${count === 1 ? '' : 's'}`}
        </span>
        <IconButton place="header" icon={icons.build} label="Build your own" onClick={buildYourOwn} />
        <IconButton
          place="header"
          icon={icons.retry}
          label="Refresh marketplace"
          onClick={() => void loadMarketplace(true)}
        />
        <IconButton place="header" icon={icons.close} label="Close marketplace" onClick={closeSkillsMarketplace} />
      </header>
      {/* What was searched and opened there is still there after a look at the agents. */}
      <section aria-label="Skills" hidden={activeTab !== 'skills'}>
        <SkillsTab onFilteredCountChange={setSkillCount} />
      </section>
      {activeTab === 'agents' && (
        <section aria-label="Agents">
          <AgentsTab onFilteredCountChange={setAgentCount} />
        </section>
      )}
    </PanelPage>
  )
}
