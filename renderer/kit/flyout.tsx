import { type ReactNode, useContext, useEffect, useRef, useState } from 'react'
import { CloseMenuContext, Menu } from './menu.tsx'
import { MenuRow, type MenuRowProps } from './menu-row.tsx'
import { FLYOUT_GAP, type Place } from './place-pop-up.ts'

/** Long enough for the pointer to cross from the row into what it opened. */
const GRACE_MS = 150

const besideMenu: Place = { side: 'right', align: 'end', gap: FLYOUT_GAP }
/** The menu's edge is 7 px beyond the row's; the first row of the flyout lines up with the row. */
const besideRow: Place = { side: 'right', align: 'start', gap: FLYOUT_GAP + 7, shift: -7 }

type RowProps = Pick<MenuRowProps, 'icon' | 'hint' | 'trailing' | 'checked' | 'title' | 'disabledBecause' | 'action'>

type FlyoutProps = RowProps & {
  label: string
  /** Makes the row a choice of its own. Without it, choosing the row opens the flyout too. */
  onChoose?: () => void
  /** Above the rows of the flyout. */
  heading?: string
  width: number
  maxHeight?: number
  /** Its bottom lines up with the menu's, instead of its top with the row's. */
  endsWithMenu?: boolean
  /** `MenuRow`s. */
  children: ReactNode
}

/** A row that opens a further menu beside its own, when it is pointed at, chosen or entered with ArrowRight. */
export function Flyout(props: FlyoutProps) {
  const { label, onChoose, heading, width, maxHeight, endsWithMenu = false, children, ...rowProps } = props
  const closeMenu = useContext(CloseMenuContext)
  const row = useRef<HTMLButtonElement>(null)
  const menu = useRef<HTMLElement | null>(null)
  const [open, setOpen] = useState(false)
  const [isTouched, setTouched] = useState(false)
  const choose = isTouched ? undefined : onChoose // a finger cannot point at a row without pressing it
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(closing.current), [])

  const show = () => {
    if (rowProps.disabledBecause) return
    clearTimeout(closing.current)
    menu.current = row.current!.closest<HTMLElement>('.kit-popover')
    setOpen(true)
  }
  const hideSoon = () => {
    clearTimeout(closing.current)
    closing.current = setTimeout(() => setOpen(false), GRACE_MS)
  }
  const closeAll = () => {
    setOpen(false) // at once, not with the end of the other menu
    closeMenu()
  }
  return (
    <>
      <MenuRow
        ref={row}
        {...rowProps}
        label={label}
        leadsOn
        keepsOpen={!choose}
        aria-haspopup="menu"
        aria-expanded={open}
        data-flyout-width={width}
        onChoose={choose ?? show}
        onPointerDown={({ pointerType }) => setTouched(pointerType === 'touch')}
        onPointerEnter={show}
        onPointerLeave={hideSoon}
        onKeyDown={(event) => event.key === 'ArrowRight' && show()}
      />
      <Menu
        open={open}
        onClose={() => setOpen(false)}
        closeAll={closeAll}
        trigger={row}
        beside={endsWithMenu ? menu : row}
        place={endsWithMenu ? besideMenu : besideRow}
        label={label}
        heading={heading}
        width={width}
        maxHeight={maxHeight}
        onPointerEnter={show}
        onPointerLeave={hideSoon}
      >
        {children}
      </Menu>
    </>
  )
}
