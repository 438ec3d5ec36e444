import { type KeyboardEvent, memo, type SyntheticEvent, useLayoutEffect, useRef, useState } from 'react'
import type { BrowserRecordingEntry } from '../../../window-bridge/browser.ts'
import { actionLabel } from '../../../window-bridge/browser-action-label.ts'
import { moveFocus, OneLine, tabKeys } from '../../kit/index.ts'
import { ActionIcon } from './action-icon.tsx'
import type { ReplaySource } from './replay-source.ts'
import { StepPicture } from './step-picture.tsx'

type StepStripProps = {
  entries: BrowserRecordingEntry[]
  source: ReplaySource
  /** Of the step that is shown, which stays in sight; absent where none is. */
  current?: number
  onChoose: (step: number) => void
}

/** The steps of a run in a row. For the keyboard it is one stop, and the arrows lead along it. */
export function StepStrip({ entries, source, current, onChoose }: StepStripProps) {
  const strip = useRef<HTMLFieldSetElement>(null)
  const [reached, setReached] = useState(0)
  useLayoutEffect(() => {
    const row = strip.current!
    const tile = current === undefined ? null : row.querySelectorAll('button')[current]
    if (!tile) return
    if (row.contains(document.activeElement)) tile.focus({ preventScroll: true })
    const [view, place] = [row.getBoundingClientRect(), tile.getBoundingClientRect()]
    // Not by `scrollIntoView`, which would also move the page around it.
    row.scrollLeft += Math.max(0, place.right - view.right) + Math.min(0, place.left - view.left)
  }, [current])
  const stepOf = ({ target }: SyntheticEvent) => {
    const tile = target instanceof Element && target.closest('button')
    return tile ? [...strip.current!.querySelectorAll('button')].indexOf(tile) : -1
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (current === undefined) moveFocus(event, 'button', tabKeys)
  }
  return (
    <fieldset
      ref={strip}
      className="replay-strip"
      data-look={current === undefined ? 'card' : 'film'}
      aria-label="Steps"
      onClick={(press) => stepOf(press) >= 0 && onChoose(stepOf(press))}
      onFocus={(event) => setReached(stepOf(event))}
      onKeyDown={onKeyDown}
    >
      {entries.map((entry, step) => (
        <Tile
          // biome-ignore lint/suspicious/noArrayIndexKey: steps are only added at the end.
          key={step}
          entry={entry}
          source={source}
          step={step}
          isCurrent={step === current}
          isReachable={step === (current ?? reached)}
          isFilm={current !== undefined}
        />
      ))}
    </fieldset>
  )
}

type TileProps = {
  entry: BrowserRecordingEntry
  source: ReplaySource
  step: number
  isCurrent: boolean
  isReachable: boolean
  isFilm: boolean
}

/** A run may have a thousand, of which two change with each step. */
const Tile = memo(({ entry, source, step, isCurrent, isReachable, isFilm }: TileProps) => {
  const label = actionLabel(entry.action, entry.params)
  return (
    <button
      type="button"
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
