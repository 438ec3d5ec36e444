import type { ComponentPropsWithRef } from 'react'
import { availability } from './availability.ts'
import type { IconDrawing } from './icons.ts'
import './button.css'

export type ButtonProps = Omit<ComponentPropsWithRef<'button'>, 'className'> & {
  /**
   * `primary` is the one thing to do next. `danger` asks for something destructive, `destroy` is its last
   * confirmation. `success` accepts something, or tells for a moment that it was done. `offer` is what a card is for, and stands out while the
   * pointer is on the card. `quiet` is a small thing beside others. `onboarding` leads from step to step there.
   */
  kind?:
    | 'primary'
    | 'secondary'
    | 'accent'
    | 'offer'
    | 'danger'
    | 'destroy'
    | 'success'
    | 'text'
    | 'quiet'
    | 'quiet-danger'
    | 'onboarding'
  /** Large in connection cards, small among the lines of a text. */
  size?: 'small' | 'regular' | 'large'
  icon?: IconDrawing
  /** What the button is doing now, such as "Connecting…". It then stands for the label and takes no clicks. */
  busy?: string | false
}

export function Button(props: ButtonProps) {
  const { kind = 'secondary', size = 'regular', icon: Icon, busy = false, ...others } = props
  const { disabled, onClick, children, ...rest } = others
  return (
    <button
      type="button"
      className="kit-button"
      data-kind={kind}
      data-size={size}
      aria-busy={busy !== false}
      {...rest}
      {...availability(disabled || busy !== false, onClick)}
    >
      <span className="kit-button-label">
        {Icon && <Icon size={size === 'small' ? 12 : 14} />}
        {children}
      </span>
      {busy !== false && <span className="kit-button-busy">{busy}</span>}
    </button>
  )
}
