import { type ComponentPropsWithRef, type ReactNode, useContext } from 'react'
import * as icons from './icons.ts'
import { CloseMenuContext } from './menu.tsx'
import { type RowAction, RowWithAction } from './menu-row-action.tsx'
import { OneLine } from './one-line.tsx'
import { SwitchTrack } from './switch-track.tsx'
import './menu-row.css'

type ButtonProps = Omit<
  ComponentPropsWithRef<'button'>,
  'onClick' | 'onPointerEnter' | 'onPointerLeave' | 'disabled' | 'children' | 'className'
>

export type MenuRowProps = ButtonProps & {
  icon?: icons.IconDrawing
  label: ReactNode
  /** A second, smaller line. */
  hint?: ReactNode
  /** A short text or badges at the right end. */
  trailing?: ReactNode
  /** Marks what is chosen among its neighbours. */
  checked?: boolean
  /** Makes the row a switch, which leaves the menu open. */
  switched?: boolean
  danger?: boolean
  /** Why the row cannot be chosen now. */
  disabledBecause?: string
  /** Highlighted from outside, while the focus stays in a text field. */
  active?: boolean
  /** Shows that a further menu belongs to the row. */
  leadsOn?: boolean
  /** A small button at the end, which shows with the pointer or the focus on the row. Tab leads to it. */
  action?: RowAction | undefined
  /** These two count the action to the row. */
  onPointerEnter?: () => void
  onPointerLeave?: () => void
  keepsOpen?: boolean
  onChoose: () => void
}

/** A row of a `Menu`. Choosing it closes the menu and leaves the focus in the text field that had it. */
export function MenuRow(props: MenuRowProps) {
  const { icon: Icon, label, hint, trailing, checked, switched, danger, disabledBecause, active, ...others } = props
  const { leadsOn = false, action, keepsOpen = switched !== undefined, onChoose, ...more } = others
  const { title, onPointerEnter, onPointerLeave, ...rest } = more
  const pointer = { onPointerEnter, onPointerLeave }
  const closeMenu = useContext(CloseMenuContext)
  const isOn = checked ?? switched
  const role = isOn === undefined ? { role: 'menuitem' } : { role: 'menuitemcheckbox', 'aria-checked': isOn }
  const choose = () => {
    if (disabledBecause) return
    onChoose()
    if (!keepsOpen) closeMenu()
  }
  const row = (
    <button
      type="button"
      {...role}
      aria-disabled={disabledBecause !== undefined}
      title={disabledBecause ?? title}
      tabIndex={-1}
      className="kit-menu-row"
      data-danger={danger}
      data-active={active}
      onMouseDown={(event) => event.preventDefault()}
      onClick={choose}
      {...(!action && pointer)}
      {...rest}
    >
      {Icon && <Icon size={14} />}
      <span className="kit-menu-row-text">
        <OneLine>{label}</OneLine>
        {hint && <span className="kit-menu-row-hint">{hint}</span>}
      </span>
      {trailing !== undefined && (
        <span className="kit-menu-row-trailing">
          {typeof trailing === 'string' ? <OneLine>{trailing}</OneLine> : trailing}
        </span>
      )}
      {checked && <icons.check size={14} className="kit-menu-row-check" />}
      {switched !== undefined && <SwitchTrack kind="menu" on={switched} />}
      {leadsOn && <icons.closed size={12} />}
    </button>
  )
  return action ? (
    <RowWithAction action={action} {...pointer}>
      {row}
    </RowWithAction>
  ) : (
    row
  )
}
