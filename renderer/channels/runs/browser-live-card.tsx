/*
 * Draws one browser run as a card in two forms: folded to a short row, or opened with picture,
 * status, progress bar and footer. The picture, the elapsed time and the page's name are worked
 * out once, before the forms part, so both tell the same. The card keeps no folding state of its
 * own: the toggle only calls back, and `card.collapsed` decides the form at the next render. In
 * both forms a button leads to the recording through `onOpenReplay`.
 */
import { useEffect, useState } from 'react'
import { hostnameOf } from '../../../window-bridge/hostname-of.ts'
import { useBrowserPicture } from '../../browser/use-browser-picture.ts'
import { IconButton, icons, OneLine, Spinner, StatusDot, tellCoveredTexts } from '../../kit/index.ts'
import type { BrowserCard } from '../chat-store.ts'
import { formatElapsed } from '../texts.ts'
import './browser-live-card.css'

const PICTURE_WIDTH = 900
/**
 * The elapsed time is shown in whole seconds, so one tick a second is enough to keep it moving.
 */
const TICK_MS = 1_000
/** Nobody knows how many actions a run takes, so that the bar fills slowly and never quite. */
const EXPECTED_ACTIONS = 8
/**
 * A live bar stops here, so that a full one is seen only when the run is no longer active.
 */
const MAX_PROGRESS = 95

type BrowserLiveCardProps = { card: BrowserCard; onToggleCollapsed: () => void; onOpenReplay: () => void }

/** A run of an agent's browser: live, and then its last picture, which leads to the recording. */
export function BrowserLiveCard({ card, onToggleCollapsed, onOpenReplay }: BrowserLiveCardProps) {
  const { status, collapsed, actionCount, currentActionLabel, pageTitle, pageUrl } = card
  const isActive = status === 'active'
  // Both hooks stand above the return for the folded form, because React needs the same hooks in
  // the same order at each render. Folding is told to the picture hook by its second argument
  // instead.
  const picture = useBrowserPicture(card, !collapsed, PICTURE_WIDTH)
  const elapsed = useElapsed(card)
  // An empty title or address falls through as a missing one does, because `||` is used and not
  // `??`.
  const page = pageTitle || (pageUrl && hostnameOf(pageUrl)) || 'Browser activity'
  // The same in both forms, so that it keeps the focus.
  const toggle = (
    <IconButton
      key="toggle"
      place="row"
      icon={collapsed ? icons.folded : icons.opened}
      label={collapsed ? 'Expand' : 'Collapse'}
      onClick={onToggleCollapsed}
    />
  )
  // The button for the recording lies beside the toggle and not around it, since a button may not
  // hold another button.
  if (collapsed) {
    return (
      <section className="browser-card" data-collapsed="true" aria-label="Agent's Browser">
        <button
          type="button"
          className="browser-card-open"
          aria-label="Open the recording"
          onPointerEnter={tellCoveredTexts}
          onClick={onOpenReplay}
        />
        <div className="browser-card-picture">
          {picture ? <img src={picture} alt="" /> : <icons.browserWindow size={14} />}
          {isActive && <StatusDot state="running" />}
        </div>
        <div className="browser-card-text">
          <OneLine>Agent's Browser · {isActive ? 'Live' : 'Completed'}</OneLine>
          <OneLine>{page}</OneLine>
          <small>
            {actionCount} {actionCount === 1 ? 'action' : 'actions'} · {elapsed}
          </small>
        </div>
        {toggle}
      </section>
    )
  }
  return (
    <section className="browser-card" aria-label="Agent's Browser">
      <header>
        <icons.browserWindow size={14} />
        <b>Agent's Browser</b>
      </header>
      {toggle}
      <p role="status">
        {isActive ? <Spinner size={11} /> : <StatusDot state="unknown" />}
        <OneLine>
          {isActive ? 'Using Browser' : '✓ Completed'}
          {currentActionLabel && ` · ${currentActionLabel}`}
        </OneLine>
      </p>
      <button type="button" className="browser-card-picture" aria-label="Open the recording" onClick={onOpenReplay}>
        {picture ? (
          <img src={picture} alt={page} />
        ) : (
          <span>{isActive ? 'Waiting for screenshot…' : 'No screenshot available'}</span>
        )}
      </button>
      <div className="browser-card-progress" data-live={isActive}>
        <div>
          <div style={{ width: `${progressOf(isActive, actionCount)}%` }} />
        </div>
        {isActive && (
          <>
            <StatusDot state="running" /> LIVE
          </>
        )}
      </div>
      <footer>
        <StatusDot state={isActive ? 'running' : 'unknown'} />
        <OneLine>{page}</OneLine>
        <span>{actionCount}</span>
        <span>{elapsed}</span>
      </footer>
    </section>
  )
}

export function progressOf(isActive: boolean, actionCount: number): number {
  if (!isActive) return 100
  // The divisor is at least 8, so no actions give 0 and not a division by zero. 3 actions give
  // 3/8, rounded to 38; 8 give 100, capped to 95; 20 are divided by 20 and stay at 95.
  return Math.min(MAX_PROGRESS, Math.round((actionCount / Math.max(actionCount, EXPECTED_ACTIONS)) * 100))
}

function useElapsed({ status, startedAt, latestAt }: BrowserCard): string {
  // `Date.now` is handed over uncalled, so React calls it once for the first state and not at each
  // render.
  const [now, setNow] = useState(Date.now)
  const isActive = status === 'active'
  useEffect(() => {
    // A finished run needs no timer. When the status changes, the cleanup stops the old interval
    // before the effect runs again.
    if (!isActive) return
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [isActive])
  // A finished run stands still at its latest event: started at 1000 and last heard of at 66000,
  // it reads "1:05" however long the card stays on screen.
  return formatElapsed(startedAt, isActive ? now : latestAt)
}
