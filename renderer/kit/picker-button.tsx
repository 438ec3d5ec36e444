import type { ComponentPropsWithRef, ReactNode } from 'react'
import * as icons from './icons.ts'
import type { Place } from './place-pop-up.ts'
import './picker-button.css'

/** For the menu that it opens. */
export const abovePicker: Place = { side: 'above', align: 'start', gap: 8, shift: -8 }

type PickerButtonProps = Omit<ComponentPropsWithRef<'button'>, 'children' | 'className'> & {
  /** 14 px wide. */
  picture?: ReactNode
  label: string
  /** Uses whatever room its bar has left, and gives way before the others. */
  flexible?: boolean
}

/** Tells what is chosen and opens the choices: takes the `trigger` of `usePopUp`. Stands in a bar of small controls. */
export function PickerButton({ picture, label, flexible = false, ...rest }: PickerButtonProps) {
  return (
    <button type="button" className="kit-picker-button" data-flexible={flexible} {...rest}>
      {picture}
      <span>{label}</span>
      <icons.opened size={10} weight="bold" />
    </button>
  )
}
