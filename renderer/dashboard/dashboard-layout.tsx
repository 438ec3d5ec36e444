/*
 * Draws the dashboard's frame around the page that the navigation store holds as active. A click
 * in the rail writes the page's id to the store, and the layout is drawn again with the matching
 * component from `PAGE_MAP`. The office is treated apart: once opened it stays mounted and is
 * merely hidden, while the other pages are mounted when chosen and unmounted when left. During
 * editing a sidebar lies beside it in the page area, and the width it covers is told to the office
 * scene.
 */
import { Suspense, useEffect, useState } from 'react'
import { errorMessage } from '../../window-bridge/result.ts'
import { Button, EmptyState, IconButton, icons, Loading, OnFailure, PanelPage } from '../kit/index.ts'
import { OrgSwitcher } from '../org/switcher/org-switcher.tsx'
import type { DashboardPage } from '../state/navigation-store.ts'
import { useChatStore, useEditorStore, useNavigationStore } from '../stores.ts'
import { tellOfficeViewport } from './office-viewport.ts'
import { EditorSidebar, PAGE_MAP, RAIL_ITEMS, type RailItem, SETTINGS_ITEM } from './pages.ts'
import './dashboard-layout.css'

/**
 * Told to the scene as the covered width. Nothing here gives the sidebar its width from this
 * number, so the two have to be kept equal by hand.
 */
const EDITOR_SIDEBAR_WIDTH = 220

/** The panel in which the user manages the workforce of agents: a rail of pages, and the one that is shown. */
export function DashboardLayout({ onClose }: { onClose: () => void }) {
  const activePage = useNavigationStore((state) => state.activePage)
  const editing = useEditorStore((state) => state.editing)
  const [sidebarOpen, setSidebarOpen] = useState(true)
  // The first look at it starts a program that draws it, which then goes on while other pages are shown.
  const [isOfficeOpen, setOfficeOpen] = useState(false)
  // Set while rendering and not in an effect, so React starts the render over before it draws the
  // children. The check of `isOfficeOpen` ends this after one round; without it the render would
  // repeat without end.
  if (activePage === 'office' && !isOfficeOpen) setOfficeOpen(true)
  const mayShowSidebar = editing && activePage === 'office'
  // 220 while the office is edited with the panel open; 0 as soon as the panel is hidden, the
  // editing ends or another page is active.
  const leftInset = mayShowSidebar && sidebarOpen ? EDITOR_SIDEBAR_WIDTH : 0
  // biome-ignore lint/correctness/useExhaustiveDependencies: the scene is told again whenever one of these changes.
  useEffect(() => tellOfficeViewport(document, leftInset), [activePage, mayShowSidebar, leftInset])

  // `Office` is taken whatever page is active, because it may have to stay mounted behind another
  // one. With the office active both names hold the same component, and `Page` is then not drawn.
  const { office: Office, [activePage]: Page } = PAGE_MAP
  return (
    <PanelPage label="Agent Dashboard" className="dashboard">
      <header>
        {mayShowSidebar && (
          <Button
            size="small"
            icon={sidebarOpen ? icons.back : icons.closed}
            title={sidebarOpen ? 'Hide editor panel' : 'Show editor panel'}
            onClick={() => setSidebarOpen(!sidebarOpen)}
          >
            {sidebarOpen ? 'Hide Panel' : 'Show Panel'}
          </Button>
        )}
        <div className="dashboard-switcher">
          <OrgSwitcher />
        </div>
        <IconButton
          place="header"
          icon={icons.close}
          label="Close dashboard"
          onClick={() => {
            clearChatTarget()
            onClose()
          }}
        />
      </header>
      <Rail activePage={activePage} />
      <div className="dashboard-page">
        <Suspense>
          <div className="dashboard-office" hidden={activePage !== 'office'}>
            {isOfficeOpen && <Office />}
          </div>
        </Suspense>
        {activePage !== 'office' && (
          <div className="dashboard-scroll">
            <OnFailure
              of={activePage}
              show={(error) => (
                <EmptyState failed icon={icons.warning} title="This page can't be shown" hint={errorMessage(error)} />
              )}
            >
              <Suspense fallback={<Loading text="Loading…" />}>
                <Page />
              </Suspense>
            </OnFailure>
          </div>
        )}
        {mayShowSidebar && (
          <div className="dashboard-sidebar" data-open={sidebarOpen} inert={!sidebarOpen}>
            <Suspense>
              <EditorSidebar />
            </Suspense>
          </div>
        )}
      </div>
    </PanelPage>
  )
}

/** What the user writes elsewhere is not for the agent whose chat was open. */
const clearChatTarget = () => useChatStore.getState().clearChatTarget()

function Rail({ activePage }: { activePage: DashboardPage }) {
  const { setActivePage } = useNavigationStore.getState()
  const open = (id: DashboardPage) => {
    setActivePage(id)
    // Only the chat page keeps the target. Choosing any other page clears it, even the page that
    // is already shown.
    if (id !== 'agent-chat') clearChatTarget()
  }
  // Serves the list and the foot alike, so the settings entry is marked as active in the same way
  // as the others.
  const button = ({ id, label, icon }: RailItem) => (
    <IconButton
      key={id}
      place="rail"
      icon={icon}
      label={label}
      active={id === activePage}
      aria-current={id === activePage ? 'page' : undefined}
      onClick={() => open(id)}
    />
  )
  return (
    <nav className="dashboard-rail" aria-label="Dashboard pages">
      {RAIL_ITEMS.map(button)}
      <div className="dashboard-rail-foot">{button(SETTINGS_ITEM)}</div>
    </nav>
  )
}
