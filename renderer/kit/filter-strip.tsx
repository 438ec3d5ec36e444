import { ScrollArea } from './scroll-area.tsx'
import './filter-strip.css'

type FilterStripProps<Value extends string> = {
  /** What the filters choose, for those who cannot see it. */
  label: string
  options: readonly { value: Value; label: string }[]
  value: Value
  onChange: (value: Value) => void
  look?: 'lines' | 'pills'
}

/** Filters of which one holds. They scroll sideways where there is no room for all. */
export function FilterStrip<Value extends string>(props: FilterStripProps<Value>) {
  const { label, options, value, onChange, look = 'lines' } = props
  return (
    <ScrollArea axis="horizontal" hideBar className="kit-filter-strip" data-look={look} role="group" aria-label={label}>
      {options.map(({ value: option, label: text }) => (
        <button key={option} type="button" aria-pressed={option === value} onClick={() => onChange(option)}>
          {text}
        </button>
      ))}
    </ScrollArea>
  )
}
