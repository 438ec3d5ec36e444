import { type KeyboardEvent, memo, type SyntheticEvent, useLayoutEffect, useRef, useState } from 'react'
import type { BrowserRecordingEntry } from '../../../window-bridge/browser.ts'
import { actionLabel } from '../../../window-bridge/browser-action-label.ts'
import { moveFocus, OneLine, ScrollArea, tabKeys } from '../../kit/index.ts'
import { ActionIcon } from './action-icon.tsx'
import type { ReplaySource } from './replay-source.ts'
import { StepPicture } from './step-picture.tsx'

/** Pixels from one tile to the next. */
const TILE_DISTANCE = { card: 128, film: 88 }
/** A run may have thousands of steps. So many tiles fill the view; as many are drawn before and after. */
const BLOCK = 10
/** The edges of the strip fade. */
const FADE = 24

type StepStripProps = {
  entries: BrowserRecordingEntry[]
  source: ReplaySource
  /** Of the step that is shown, which stays in sight; absent where none is. */
  current?: number
  onChoose: (step: number) => void
}

/** The steps of a run in a row. For the keyboard it is one stop, and the arrows lead along it. */
export function StepStrip({ entries, source, current, onChoose }: StepStripProps) {
  const look = current === undefined ? 'card' : 'film'
  const distance = TILE_DISTANCE[look]
  const strip = useRef<HTMLDivElement>(null)
  const [block, setBlock] = useState(Math.floor((current ?? 0) / BLOCK))
  const [reached, setReached] = useState(0)
  const first = Math.max(0, block - 1) * BLOCK
  const drawn = entries.slice(first, (block + 2) * BLOCK)

  useLayoutEffect(() => {
    const row = strip.current!
    if (current === undefined) return
    const [start, end] = [current * distance - FADE, (current + 1) * distance + FADE]
    row.scrollLeft = Math.min(start, Math.max(row.scrollLeft, end - row.clientWidth))
    if (row.contains(document.activeElement)) {
      row.querySelector<HTMLElement>(`[data-step="${current}"]`)?.focus({ preventScroll: true })
    }
  }, [current, distance])

  const stepOf = ({ target }: SyntheticEvent) => {
    const tile = target instanceof Element ? target.closest<HTMLElement>('[data-step]') : null
    return tile ? Number(tile.dataset['step']) : null
  }
  const onClick = (press: SyntheticEvent) => {
    const step = stepOf(press)
    if (step !== null) onChoose(step)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (current === undefined) moveFocus(event, '[data-step]', tabKeys)
  }
  return (
    <ScrollArea
      ref={strip}
      axis="horizontal"
      className="replay-strip"
      data-look={look}
      role="group"
      aria-label="Steps"
      onScroll={({ currentTarget }) => setBlock(Math.floor(currentTarget.scrollLeft / distance / BLOCK))}
      onClick={onClick}
      onFocus={(event) => setReached(stepOf(event) ?? 0)}
      onKeyDown={onKeyDown}
    >
      <div style={{ width: (entries.length - first) * distance, marginLeft: first * distance }}>
        {drawn.map((entry, place) => {
          const step = first + place
          return (
            <Tile
              key={step}
              entry={entry}
              source={source}
              step={step}
              isCurrent={step === current}
              isReachable={step === (current ?? Math.min(Math.max(reached, first), first + drawn.length - 1))}
              look={look}
            />
          )
        })}
      </div>
    </ScrollArea>
  )
}

type TileProps = {
  entry: BrowserRecordingEntry
  source: ReplaySource
  step: number
  isCurrent: boolean
  isReachable: boolean
  look: 'card' | 'film'
}

/** With each step that is played, two of them change. */
const Tile = memo(({ entry, source, step, isCurrent, isReachable, look }: TileProps) => {
  const isFilm = look === 'film'
  const label = actionLabel(entry.action, entry.params)
  return (
    <button
      type="button"
      data-step={step}
      title={label}
      aria-label={`Step ${step + 1}: ${label}`}
      aria-current={isCurrent}
      tabIndex={isReachable ? 0 : -1}
    >
      <StepPicture entry={entry} source={source} iconSize={isFilm ? 16 : 24} />
      <span className="replay-action">
        <ActionIcon action={entry.action} size={isFilm ? 9 : 11} />
      </span>
      {!isFilm && <OneLine>{label}</OneLine>}
    </button>
  )
})
