import './progress.css'

type ProgressProps = {
  /** What is under way. */
  label: string
  /** From 0 to 1; left out while the end is unknown. */
  value?: number | undefined
  failed?: boolean
  /** Runs down while something waits for the user. */
  waiting?: boolean
  height?: 2 | 4
}

export function Progress({ label, value, failed = false, waiting = false, height = 4 }: ProgressProps) {
  const percent = value === undefined ? undefined : Math.round(Math.max(0, Math.min(1, value)) * 100)
  return (
    <div
      className="kit-progress"
      data-failed={failed}
      data-waiting={waiting}
      style={{ height }}
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent}
    >
      <div data-sweeping={percent === undefined} style={{ width: percent === undefined ? undefined : `${percent}%` }} />
    </div>
  )
}
