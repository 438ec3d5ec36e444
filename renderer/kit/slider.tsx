/*
 * Wraps a range input so that callers receive numbers, and passes the filled share to the
 * stylesheet as `--part`.
 */
import type { ComponentPropsWithRef } from 'react'
import './slider.css'

type SliderProps = Omit<ComponentPropsWithRef<'input'>, 'type' | 'onChange' | 'className' | 'value'> & {
  value: number
  min: number
  max: number
  onChange: (value: number) => void
  /** The accessible name; what it sets stands beside it. */
  label: string
}

export function Slider({ value, min, max, onChange, label, ...rest }: SliderProps) {
  // 30 between 20 and 60 gives 0.25; an empty range gives 0 instead of dividing by zero.
  const part = max > min ? (value - min) / (max - min) : 0
  return (
    <input
      type="range"
      className="kit-slider"
      value={value}
      min={min}
      max={max}
      aria-label={label}
      style={{ '--part': part } as object}
      onChange={(event) => onChange(event.target.valueAsNumber)}
      {...rest}
    />
  )
}
