/*
 * Renders one browser run as a bar with a small picture, a title, the current action and a step
 * count. The picture button opens a popover with the same picture and the full address. Everything
 * shown derives from the card on each render, and the run's status decides between the live
 * wording and the finished one. Closing the popover leaves the bar in place, while dismissing the
 * bar is left to the caller through onClose.
 */
import { useRef } from 'react'
import type { BrowserActivityUpdate } from '../../../window-bridge/browser.ts'
import { hostnameOf } from '../../../window-bridge/hostname-of.ts'
import { Badge, IconButton, icons, LivePicture, OneLine, Popover, Spinner, usePopUp } from '../../kit/index.ts'
import { useBrowserPicture } from '../use-browser-picture.ts'
import './tarvio-computer-panel.css'

/**
 * One picture serves both the bar and the popover, so it is requested wider than the popover can
 * get.
 */
const PICTURE_WIDTH = 1_200
/**
 * The popover is as wide as the bar up to this limit: a bar of 400 gives 400, one of 900 gives
 * 560. Before the bar is mounted there is nothing to measure, and the limit itself is used.
 */
const MAX_ZOOM_WIDTH = 560
const MAX_ZOOM_HEIGHT = 360

type TarvioComputerPanelProps = {
  /** A run of the browser that the main chat drives. */
  card: BrowserActivityUpdate
  isInSight: boolean
  onClose: () => void
}

/** What the main chat does in its browser, in one line with a small picture, which a press enlarges. */
export function TarvioComputerPanel({ card, isInSight, onClose }: TarvioComputerPanelProps) {
  const { status, actionCount, currentActionLabel, pageTitle, pageUrl } = card
  const isActive = status === 'active'
  const picture = useBrowserPicture(card, isInSight, PICTURE_WIDTH)
  const bar = useRef<HTMLElement>(null)
  const zoom = usePopUp('dialog')
  const host = hostnameOf(pageUrl ?? '')
  const steps = `${actionCount} ${actionCount === 1 ? 'step' : 'steps'}`
  // An active run without a label reads "navigate → example.com", or "navigate → web" when no host
  // is known. An ended run shows just its host. Empty strings fall through as well, because of ||.
  const doing = isActive ? currentActionLabel || `navigate → ${host || 'web'}` : host || 'browser session ended'
  return (
    <section ref={bar} className="computer-panel" aria-label="Browser of the chat">
      <button
        type="button"
        className="computer-panel-picture"
        title="Click to enlarge"
        aria-label="Enlarge the page"
        data-live={isActive}
        {...zoom.trigger}
      >
        <LivePicture picture={picture} icon={<icons.screen size={20} />} />
      </button>
      <div className="computer-panel-text">
        <OneLine>{pageTitle || host || 'Browser activity'}</OneLine>
        <small>
          {isActive && <Spinner size={11} />}
          <OneLine>{doing}</OneLine>
        </small>
      </div>
      <Badge>{isActive ? steps : `Done · ${steps}`}</Badge>
      <IconButton
        place="header"
        icon={icons.close}
        label="Dismiss"
        onClick={(press) => {
          // Keeps the click from also reaching React handlers on elements around the panel.
          press.stopPropagation()
          onClose()
        }}
      />
      <Popover
        {...zoom.popUp}
        beside={bar}
        place={{ side: 'above', align: 'center', gap: 10 }}
        width={Math.min(MAX_ZOOM_WIDTH, bar.current?.offsetWidth ?? MAX_ZOOM_WIDTH)}
        maxHeight={MAX_ZOOM_HEIGHT}
        label="The page, enlarged"
        heading={
          <div className="computer-panel-address">
            <i />
            <i />
            <i />
            <code title={pageUrl ?? ''}>
              <OneLine>{pageUrl || 'about:blank'}</OneLine>
            </code>
            <IconButton place="header" icon={icons.close} label="Close" onClick={zoom.popUp.onClose} />
          </div>
        }
      >
        <div className="computer-panel-page">
          {picture ? (
            <LivePicture picture={picture} icon={null} fit="whole" live={isActive} />
          ) : (
            'No screenshot available'
          )}
        </div>
      </Popover>
    </section>
  )
}
