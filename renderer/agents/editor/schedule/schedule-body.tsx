/*
 * Offers the cadence kinds in a select field and shows the detail fields of the chosen one below
 * it. The chosen kind is kept here while the builder belongs to the parent: an edit sets the kind
 * first and then goes up through `onChange`.
 */
import { SelectField } from '../../../kit/index.ts'
import { useFollowing } from '../use-following.ts'
import { CADENCE_OPTIONS, type CadenceBuilder, type CadenceKind, defaultBuilderForKind } from './cadence.ts'
import { CadenceDetail } from './cadence-detail.tsx'
import './schedule-body.css'

type ScheduleBodyProps = { builder: CadenceBuilder; onChange: (builder: CadenceBuilder) => void }

/** How often an agent runs. */
export function ScheduleBody({ builder, onChange }: ScheduleBodyProps) {
  // Whoever writes an expression goes on writing when it happens to say "daily".
  const [kind, setKind] = useFollowing(builder.kind, (chosen) => chosen !== 'custom')
  // The two can differ: with "custom" chosen and an expression that reads as "daily", the detail
  // gets what `defaultBuilderForKind` makes for "custom" out of the daily builder.
  const shown = builder.kind === kind ? builder : defaultBuilderForKind(kind, builder)
  const choose = (next: CadenceBuilder) => {
    setKind(next.kind)
    onChange(next)
  }
  return (
    <div className="schedule-body">
      <SelectField
        label="Run this agent"
        value={kind}
        onChange={(event) => choose(defaultBuilderForKind(event.target.value as CadenceKind, builder))}
      >
        {CADENCE_OPTIONS.map(({ label, builder: { kind } }) => (
          <option key={kind} value={kind}>
            {label}
          </option>
        ))}
      </SelectField>
      <CadenceDetail key={kind} builder={shown} onChange={choose} />
    </div>
  )
}
