/*
 * Lets the user choose between running on demand, by schedule or after other agents, and shows the
 * controls of the chosen mode. The value belongs to the parent: a change goes up as a whole new
 * value, in which the schedule is a cron expression that is turned into a builder and back here.
 * With `lockToAgentDone` the mode cannot be chosen, and a schedule is an extra.
 */
import { Checkbox, ChoiceField, FieldGroup, Note } from '../../../kit/index.ts'
import { cronFromBuilder, cronToBuilder } from '../schedule/cadence.ts'
import { ScheduleBody } from '../schedule/schedule-body.tsx'
import { useFollowing } from '../use-following.ts'
import { TABS } from './run-triggers.ts'
import { UpstreamPickerBody, type UpstreamPickerProps } from './upstream-picker-body.tsx'
import './frequency-picker.css'

type FrequencyPickerProps = UpstreamPickerProps & {
  /** Others report to the agent, so it always wakes when they have finished. */
  lockToAgentDone: boolean
}

/** Decides when an agent runs. Saves nothing. */
export function FrequencyPicker({ lockToAgentDone, ...props }: FrequencyPickerProps) {
  if (lockToAgentDone) return <LockedPicker {...props} />
  const { value, onChange } = props
  return (
    <div className="frequency-picker">
      <ChoiceField
        label="Frequency"
        choices={TABS}
        value={value.mode}
        onChange={(mode) => onChange({ ...value, mode })}
      />
      {value.mode === 'on_demand' && <p>This agent only runs when triggered manually or by chat.</p>}
      {value.mode === 'on_schedule' && (
        <ScheduleBody
          builder={cronToBuilder(value.schedule)}
          onChange={(builder) => onChange({ ...value, schedule: cronFromBuilder(builder) })}
        />
      )}
      {value.mode === 'on_agent_done' && <UpstreamPickerBody {...props} />}
    </div>
  )
}

function LockedPicker(props: UpstreamPickerProps) {
  const { value, onChange } = props
  // Kept apart from the schedule, since a box just ticked has no expression yet: that stays empty
  // until `ScheduleBody` reports a change. It follows when the schedule turns from empty to filled
  // or back.
  const [hasSchedule, setHasSchedule] = useFollowing(value.schedule.trim() !== '')
  // Writes the mode along with the schedule, so that a value that came with another mode is
  // brought into line by the first change.
  const schedule = (schedule: string) => onChange({ ...value, mode: 'on_agent_done', schedule })
  const toggle = (isOn: boolean) => {
    setHasSchedule(isOn)
    // Ticking writes nothing; unticking empties the expression, so "0 9 * * *" is gone and not
    // merely hidden.
    if (!isOn) schedule('')
  }
  return (
    <div className="frequency-picker">
      <FieldGroup label="Frequency">
        <Note>
          <strong>Always triggered when reporting agents finish.</strong> Manager-tier agents wake automatically on
          every report's completion. You can also add an optional schedule below — both will fire.
        </Note>
      </FieldGroup>
      <UpstreamPickerBody {...props} />
      <Checkbox checked={hasSchedule} onChange={toggle} label="Also run on schedule" />
      {hasSchedule && (
        <ScheduleBody
          builder={cronToBuilder(value.schedule)}
          onChange={(builder) => schedule(cronFromBuilder(builder))}
        />
      )}
    </div>
  )
}
