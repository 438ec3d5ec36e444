/*
 * Draws a row of tabs of which the parent holds the selected one: a click only reports the option
 * through `onChange`. Arrow handling is left to `moveFocus`, on the tab list as a whole.
 */
import type { IconDrawing } from './icons.ts'
import { moveFocus, tabKeys } from './move-focus.ts'
import './tabs.css'

type TabsProps<Value extends string> = {
  /** What the tabs switch, for those who cannot see it. */
  label: string
  /**
   * Each `value` is also the React key, so no two may be equal.
   */
  options: { value: Value; label: string; icon?: IconDrawing }[]
  value: Value
  onChange: (value: Value) => void
}

export function Tabs<Value extends string>({ label, options, value, onChange }: TabsProps<Value>) {
  // Only the selected tab is a Tab stop, so `value` has to be among the options.
  return (
    <div
      className="kit-tabs"
      role="tablist"
      aria-label={label}
      onKeyDown={(event) => moveFocus(event, 'button', tabKeys)}
    >
      {options.map(({ value: option, label: text, icon: Icon }) => (
        <button
          key={option}
          type="button"
          role="tab"
          aria-selected={option === value}
          tabIndex={option === value ? 0 : -1}
          onClick={() => onChange(option)}
        >
          {Icon && <Icon size={14} />}
          {text}
        </button>
      ))}
    </div>
  )
}
