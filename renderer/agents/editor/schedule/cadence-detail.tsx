/*
 * Shows the inputs that belong to the chosen kind of cadence and reports each change as a whole
 * new builder. It keeps no schedule of its own: the values come from `builder` and return through
 * `onChange`. Only the cron field holds local state, for the text while it is being typed.
 */
import { useState } from 'react'
import { Field, FieldGroup, NumberField } from '../../../kit/index.ts'
import { type CadenceBuilder, DAYS_OF_EVERY_MONTH, nextRunText } from './cadence.ts'

/** By the number of the day. */
const DAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

type CadenceDetailProps = { builder: CadenceBuilder; onChange: (builder: CadenceBuilder) => void }

/** What else there is to say about a cadence, such as the time of day. */
export function CadenceDetail({ builder, onChange }: CadenceDetailProps) {
  switch (builder.kind) {
    case 'every-minute':
    case 'hourly':
      return null
    case 'every-n-minutes':
      return (
        <IntervalRow n={builder.n} unit="minutes" cycle="hour" max={59} onChange={(n) => onChange({ ...builder, n })} />
      )
    // Stops at 23, as a step of 24 would leave only midnight, which is a daily schedule.
    case 'every-n-hours':
      return (
        <IntervalRow n={builder.n} unit="hours" cycle="day" max={23} onChange={(n) => onChange({ ...builder, n })} />
      )
    case 'daily':
      return <BigTimePicker {...builder} onChange={(time) => onChange({ ...builder, ...time })} />
    // Each handler spreads the builder first, so a change of days keeps the time and a change of
    // time keeps the days.
    case 'weekly':
      return (
        <>
          <DayButtons chosen={builder.daysOfWeek} onChange={(daysOfWeek) => onChange({ ...builder, daysOfWeek })} />
          <BigTimePicker {...builder} onChange={(time) => onChange({ ...builder, ...time })} />
        </>
      )
    // Days up to 31 are allowed, and the remark appears from 29 on, because cron skips a month
    // that lacks the date instead of moving to its last day.
    case 'monthly':
      return (
        <>
          <FieldGroup label="Day of month">
            <NumberField
              label="Day of month"
              min={1}
              max={31}
              value={builder.dayOfMonth}
              onChange={(dayOfMonth) => onChange({ ...builder, dayOfMonth })}
            />
            {builder.dayOfMonth > DAYS_OF_EVERY_MONTH && ' Shorter months are left out.'}
          </FieldGroup>
          <BigTimePicker {...builder} onChange={(time) => onChange({ ...builder, ...time })} />
        </>
      )
    // Whatever is typed is reported as `custom`, even a text such as `0 * * * *` that has the form
    // of another kind.
    case 'custom':
      return (
        <CronField
          expression={builder.expression}
          onChange={(expression) => onChange({ kind: 'custom', expression })}
        />
      )
  }
}

/** The count begins anew with each `cycle`, which is one longer than `max`. */
type IntervalRowProps = { n: number; unit: string; cycle: string; max: number; onChange: (n: number) => void }

/**
 * The remark depends on whether `n` divides the cycle. Every 5 minutes, 60 % 5 is 0 and the pauses
 * are equal. Every 7 minutes, the runs fall on 0, 7 and so on to 56, and the next one comes after
 * 4 minutes, at the full hour. With 0 the remainder is NaN, so there is no remark.
 */
function IntervalRow({ n, unit, cycle, max, onChange }: IntervalRowProps) {
  return (
    <FieldGroup label="Interval">
      Every <NumberField label={`Number of ${unit}`} min={1} max={max} value={n} onChange={onChange} /> {unit}
      {(max + 1) % n > 0 && <span>Each {cycle} begins anew, so the last pause is shorter.</span>}
    </FieldGroup>
  )
}

type Time = { hour: number; minute: number }

/**
 * Reports hour and minute together: in each handler the parameter shadows the prop that changes,
 * and the other is passed on as it was. The padded form in brackets shows 9 and 0 as 09:00.
 */
function BigTimePicker({ hour, minute, onChange }: Time & { onChange: (time: Time) => void }) {
  const twoDigits = (number: number) => `${number}`.padStart(2, '0')
  return (
    <FieldGroup label="At what time">
      <NumberField label="Hour" min={0} max={23} value={hour} onChange={(hour) => onChange({ hour, minute })} /> :{' '}
      <NumberField label="Minute" min={0} max={59} value={minute} onChange={(minute) => onChange({ hour, minute })} /> (
      {twoDigits(hour)}:{twoDigits(minute)})
    </FieldGroup>
  )
}

/** One of them always stays chosen. */
function DayButtons({ chosen, onChange }: { chosen: number[]; onChange: (days: number[]) => void }) {
  // If nothing was filtered out, the day was not chosen yet and goes to the end: [1, 3] and 2 give
  // [1, 3, 2]. Taking 1 from [1, 3] leaves [3], and a click on that last day calls nothing.
  const toggle = (day: number) => {
    const others = chosen.filter((other) => other !== day)
    if (others.length === chosen.length) onChange([...chosen, day])
    else if (others.length > 0) onChange(others)
  }
  return (
    <FieldGroup label="On which days">
      {DAYS.map((name, day) => (
        <button
          key={name}
          type="button"
          className="cadence-day"
          aria-label={name}
          title={name}
          aria-pressed={chosen.includes(day)}
          onClick={() => toggle(day)}
        >
          {name.charAt(0)}
        </button>
      ))}
    </FieldGroup>
  )
}

type CronFieldProps = { expression: string; onChange: (expression: string) => void }

function CronField({ expression, onChange }: CronFieldProps) {
  /** As it was typed, with blanks at its end, until the field is left. */
  const [typed, setTyped] = useState<string | null>(null)
  const next = nextRunText(expression)
  // `nextRunText` gives null for a blank text as well as for one that cannot fire. Only the
  // latter, such as `0 9 31 2 *`, is an error; a blank field just shows the hint.
  const isWrong = expression.trim() !== '' && next === null
  return (
    <div className="cadence-cron">
      <Field
        label="Cron expression"
        placeholder="* * * * *"
        spellCheck={false}
        value={typed ?? expression}
        error={isWrong ? 'Invalid cron expression' : null}
        hint={next ? `Next: ${next}` : 'Nothing is scheduled yet.'}
        onChange={(event) => {
          // `cronToBuilder` trims its text, so an expression that comes back through it has lost
          // the blank just typed, which the next field of the expression needs. The local copy
          // keeps it on screen.
          setTyped(event.target.value)
          onChange(event.target.value)
        }}
        onBlur={() => setTyped(null)}
      />
    </div>
  )
}
