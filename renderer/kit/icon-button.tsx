import type { ComponentPropsWithRef } from 'react'
import { availability } from './availability.ts'
import type { IconDrawing } from './icons.ts'
import { useTooltip } from './use-tooltip.tsx'
import './icon-button.css'

const iconSizes = { toolbar: 17, composer: 16, header: 14, rail: 16, row: 14, mark: 10 }

export type IconButtonProps = Omit<ComponentPropsWithRef<'button'>, 'children' | 'className'> & {
  icon: IconDrawing
  /** The accessible name, and the tooltip unless `title` says more. */
  label: string
  /**
   * Where it stands decides its size and shape; a `mark` closes or clears what it stands on. The composer's buttons and
   * those of the toolbar beside it leave the focus in its text field. The composer's also take each other's place: the
   * second click of a double click does nothing.
   */
  place: keyof typeof iconSizes
  /** What it leads to is shown now. */
  active?: boolean
  /** `accent` sends or confirms, `danger` removes, `caution` tells that something is wrong. `marked` shows what the user has marked, such as with a star. */
  tone?: 'plain' | 'accent' | 'danger' | 'marked' | 'caution'
  weight?: 'regular' | 'bold' | 'fill'
}

export function IconButton(props: IconButtonProps) {
  const { icon: Icon, label, place, active = false, tone = 'plain', ...others } = props
  const { weight = place === 'mark' ? 'bold' : 'regular', disabled, onClick, ...rest } = others
  const { trigger, tooltip } = useTooltip(label)
  const isInComposer = place === 'composer'
  const leavesFocus = isInComposer || place === 'toolbar'
  return (
    <>
      <button
        type="button"
        className="kit-icon-button"
        data-place={place}
        data-active={active}
        data-once={isInComposer || undefined}
        data-tone={tone}
        aria-label={label}
        onMouseDown={leavesFocus ? (event) => event.preventDefault() : undefined}
        {...(place === 'rail' ? trigger : { title: label })}
        {...rest}
        {...availability(disabled, onClick)}
      >
        <Icon size={iconSizes[place]} weight={weight} />
      </button>
      {place === 'rail' && tooltip}
    </>
  )
}
