/*
 * Plays back one run: a single step index decides the picture, the title, the slider, the elapsed
 * time and the marked tile of the strip. Playback moves that index with one timeout per step,
 * whereas moves by slider, buttons, tiles or arrow keys go through goTo, which pauses first. Keys
 * are heard on the whole window, but are left alone while the user writes or a pop-up is present.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { BrowserRecordingEntry } from '../../../window-bridge/browser.ts'
import { actionLabel } from '../../../window-bridge/browser-action-label.ts'
import { Button, IconButton, icons, OneLine, Slider, Tabs } from '../../kit/index.ts'
import type { ReplaySource } from './replay-source.ts'
import { formatElapsed } from './replay-texts.ts'
import { StepPicture } from './step-picture.tsx'
import { StepStrip } from './step-strip.tsx'

const STEP_MS = 1_000
const SPEEDS = [0.5, 1, 2, 4]
const POP_UPS = '[role="dialog"], [role="menu"], [role="listbox"]'

type RunPlayerProps = {
  entries: BrowserRecordingEntry[]
  firstStep: number
  source: ReplaySource
  onClose: () => void
}

/** One run, step by step. */
export function RunPlayer({ entries, firstStep, source, onClose }: RunPlayerProps) {
  // Stays 0 for a run without steps, so the clamping below never yields a negative index.
  const last = Math.max(0, entries.length - 1)
  const [step, setStep] = useState(Math.min(firstStep, last))
  const [isPlaying, setPlaying] = useState(false)
  const [speed, setSpeed] = useState(1)
  const canPlay = last > 0
  useEffect(() => {
    if (!isPlaying) return
    // Each step sets its own timeout, at speed 4 after 250 ms and at 0.5 after 2,000 ms. The last
    // step is also held for its full time before playback stops. A change of speed starts the wait
    // for the current step afresh.
    const timer = setTimeout(() => (step < last ? setStep(step + 1) : setPlaying(false)), STEP_MS / speed)
    return () => clearTimeout(timer)
  }, [isPlaying, step, last, speed])
  // Clamping lets callers pass step - 1 or step + 1 without checking the ends: on step 0 the left
  // arrow asks for -1 and stays at 0.
  const goTo = (wanted: number) => {
    setPlaying(false)
    setStep(Math.min(last, Math.max(0, wanted)))
  }
  // As an effect event it sees the latest step and onClose, although the listener below is
  // registered only once.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const isWriting =
      event.target instanceof Element && event.target.closest('input, textarea, [contenteditable="true"]')
    // With a menu or dialog present, Escape should close that and not the player, and arrows
    // should move within it. A key that someone else has handled is left alone too.
    if (event.defaultPrevented || isWriting || document.querySelector(POP_UPS)) return
    if (event.key === 'ArrowLeft') goTo(step - 1)
    else if (event.key === 'ArrowRight') goTo(step + 1)
    else if (event.key === 'Escape') onClose()
    else return
    // Reached only for the three keys used here, so others keep their normal effect.
    event.preventDefault()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKey(event)
    addEventListener('keydown', listener)
    return () => removeEventListener('keydown', listener)
  }, [])

  /** The button that led here has gone; the arrows shall not go to another field. */
  const player = useRef<HTMLDivElement>(null)
  // Without steps the early return below renders no element for the ref, hence the optional call.
  useEffect(() => player.current?.focus({ preventScroll: true }), [])

  const back = (
    <Button kind="text" size="small" onClick={onClose}>
      ← Back
    </Button>
  )
  const entry = entries[step]
  // This return has to come after all hooks, since React needs them called in the same order on
  // each render.
  if (!entry) return <div className="replay-player">{back}</div>
  const { action, params, pageTitle, pageUrl, ts } = entry
  // An entry exists at this point, so the run has a first step. Times are counted from it, which
  // makes the first step 0:00.
  const start = entries[0]!.ts
  return (
    <div ref={player} className="replay-player" tabIndex={-1}>
      {back}
      <h3 role="status">
        Step {step + 1} of {entries.length}: {actionLabel(action, params)}
      </h3>
      <small title={pageUrl}>
        <OneLine>
          <bdi>{pageTitle}</bdi>
          {pageTitle && ' · '}
          <bdi>{pageUrl}</bdi>
        </OneLine>
      </small>
      <div className="replay-screen">
        <StepPicture entry={entry} source={source} iconSize={48} isShown />
      </div>
      <Slider label="Step" min={0} max={last} value={step} onChange={goTo} disabled={!canPlay} />
      <small>
        {formatElapsed(ts - start)} / {formatElapsed(entries[last]!.ts - start)}
      </small>
      <div className="replay-controls">
        <IconButton
          place="row"
          icon={icons.back}
          label="Previous step"
          disabled={step === 0}
          onClick={() => goTo(step - 1)}
        />
        <IconButton
          place="row"
          icon={isPlaying ? icons.pause : icons.play}
          label={isPlaying ? 'Pause' : 'Play'}
          disabled={!canPlay}
          onClick={() => {
            // Play on the last step starts over: in a run of five, step goes from 4 to 0. React
            // applies both updates in one render, so the timeout is set for step 0 and does not
            // end playback at once.
            if (!isPlaying && step === last) setStep(0)
            setPlaying(!isPlaying)
          }}
        />
        <span>
          {step + 1} / {entries.length}
        </span>
        <IconButton
          place="row"
          icon={icons.closed}
          label="Next step"
          disabled={step === last}
          onClick={() => goTo(step + 1)}
        />
        <Tabs
          label="Speed"
          options={SPEEDS.map((value) => ({ value: String(value), label: `${value}x` }))}
          value={String(speed)}
          onChange={(value) => setSpeed(Number(value))}
        />
      </div>
      <StepStrip entries={entries} source={source} current={step} onChoose={goTo} />
    </div>
  )
}
