/*
 * Lays out the tool buttons in numbered places and ties them to the session store. Toolbar hands
 * the count and each place to the stylesheet as --buttons and --place. The buttons subscribe to
 * the flags that they show and take their actions from getState, so a click changes the store and
 * the new flag comes back to the button.
 */
import { type CSSProperties, useRef } from 'react'
import { IconButton, Surface } from '../kit/index.ts'
import { useComposer, useSessionStore } from '../stores.ts'
import { OnceOpened } from './once-opened.tsx'
import { TabConnectorPanel } from './parts.ts'
import { AgentDashboardIcon, ScreenshotIcon, SkillsIcon, TabConnectorIcon } from './toolbar-icons.tsx'
import './toolbar.css'

/** Round buttons beside the composer. They overlap, and fan out for the pointer and the keyboard. */
export function Toolbar() {
  // The filter takes out the false that stands for a missing screenshot button, so that the places
  // have no gap: on win32 --buttons is 3 and --place runs from 0 to 2.
  const buttons = [
    <DashboardButton key="dashboard" />,
    <TabConnectorButton key="tabs" />,
    tarvio.platform !== 'win32' && <ScreenshotButton key="screenshot" />, // the only system without a tool for it
    <MarketplaceButton key="marketplace" />,
  ].filter((button) => button !== false)
  return (
    <Surface
      look="bare"
      className="toolbar"
      role="toolbar"
      aria-label="Tools"
      style={variables({ buttons: buttons.length })}
    >
      {buttons.map((button, place) => (
        <div key={button.key} style={variables({ place })}>
          {button}
        </div>
      ))}
    </Surface>
  )
}

/**
 * { place: 2 } becomes { '--place': 2 }. CSSProperties does not list custom properties, hence the
 * cast.
 */
const variables = (numbers: Record<string, number>) =>
  Object.fromEntries(Object.entries(numbers).map(([name, value]) => [`--${name}`, value])) as CSSProperties

/**
 * The dashboard goes by the store's marketplaceOpen. The button labelled Marketplace has
 * skillsMarketplaceOpen instead.
 */
function DashboardButton() {
  const isOpen = useSessionStore((state) => state.marketplaceOpen)
  const { toggleMarketplace } = useSessionStore.getState()
  return (
    <IconButton
      place="toolbar"
      icon={AgentDashboardIcon}
      label="Agent Dashboard"
      active={isOpen}
      onClick={toggleMarketplace}
    />
  )
}

/**
 * The ref gives the panel the button as its anchor. OnceOpened mounts the panel at the first
 * opening and keeps it mounted when isOpen turns false. A lost Chrome connection changes the
 * label, but does not disable the button.
 */
function TabConnectorButton() {
  const button = useRef<HTMLButtonElement>(null)
  const isOpen = useSessionStore((state) => state.tabConnectorOpen)
  const isConnected = useSessionStore((state) => state.chromeBridgeConnected)
  const { toggleTabConnector } = useSessionStore.getState()
  const label = isConnected ? 'Tab Connector' : 'Tab Connector (Chrome disconnected)'
  return (
    <>
      <IconButton
        ref={button}
        place="toolbar"
        icon={TabConnectorIcon}
        label={label}
        active={isOpen}
        aria-expanded={isOpen}
        onClick={toggleTabConnector}
      />
      <OnceOpened open={isOpen}>
        <TabConnectorPanel anchorRef={button} />
      </OnceOpened>
    </>
  )
}

function ScreenshotButton() {
  const isCapturing = useSessionStore((state) => state.pinCapturing)
  const { capturePin } = useSessionStore.getState()
  const capture = async () => {
    // Whatever capturePin resolves with goes to the composer, in place of the problem held there
    // before.
    const problem = await capturePin()
    useComposer.setState({ fileProblem: problem })
  }
  const label = isCapturing ? 'Capturing screenshot...' : 'Take Screenshot'
  return <IconButton place="toolbar" icon={ScreenshotIcon} label={label} disabled={isCapturing} onClick={capture} />
}

function MarketplaceButton() {
  const isOpen = useSessionStore((state) => state.skillsMarketplaceOpen)
  const { toggleSkillsMarketplace } = useSessionStore.getState()
  return (
    <IconButton
      place="toolbar"
      icon={SkillsIcon}
      label="Marketplace"
      active={isOpen}
      onClick={toggleSkillsMarketplace}
    />
  )
}
