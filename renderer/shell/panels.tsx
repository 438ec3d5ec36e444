/*
 * Draws the one panel that openPanel names, and leaves its coming and going to AnimatePresence.
 * Panels picks the frame, and PanelContent picks the lazily loaded part together with its way to
 * close. Both read the session store, so a panel is changed by a change there.
 */
import { AnimatePresence, motion } from 'motion/react'
import { Suspense } from 'react'
import { appearances, levels, Surface } from '../kit/index.ts'
import { openPanel, type PanelName } from '../state/session-selectors.ts'
import { useSessionStore } from '../stores.ts'
import {
  BrowserPanel,
  ConnectorMarketplace,
  DashboardLayout,
  OrbManagerPanel,
  OrbPanelView,
  SkillsMarketplacePanel,
} from './parts.ts'
import './panels.css'

/** The panels above the chat card, of which the session store keeps one open at a time. */
export function Panels() {
  const name = useSessionStore(openPanel)
  // Spread into both frames, so that the browser's plain one and the Surface of the others enter
  // and leave alike.
  const panel = { className: 'overlay-panel', 'data-panel': name, ...appearances.panel }
  const content = name && (
    <Suspense>
      <PanelContent name={name} />
    </Suspense>
  )
  // The key is the panel's name: going from 'skills' to 'orb' makes a new element, and popLayout
  // takes the leaving one out of the layout meanwhile.
  return (
    <AnimatePresence initial={false} mode="popLayout">
      {name === 'browser' && (
        <motion.div key={name} style={{ zIndex: levels.panel }} {...panel}>
          {content}
        </motion.div>
      )}
      {name && name !== 'browser' && (
        <Surface key={name} look="panel" level="panel" {...panel}>
          {content}
        </Surface>
      )}
    </AnimatePresence>
  )
}

function PanelContent({ name }: { name: PanelName }) {
  const orbId = useSessionStore((state) => state.activeOrbPanel)
  // Read without subscribing, since only the functions are needed.
  const { toggleMarketplace, closeConnectorMarketplace, closeOrbPanel } = useSessionStore.getState()
  switch (name) {
    case 'dashboard':
      return <DashboardLayout onClose={toggleMarketplace} />
    case 'browser':
      return <BrowserPanel />
    case 'skills':
      return <SkillsMarketplacePanel />
    case 'connectors':
      return <ConnectorMarketplace onClose={closeConnectorMarketplace} />
    case 'orb':
      if (orbId) return <OrbPanelView orbId={orbId} onClose={closeOrbPanel} />
      return <OrbManagerPanel />
  }
}
