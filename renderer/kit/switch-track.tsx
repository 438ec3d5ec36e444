import './switch-track.css'

type SwitchTrackProps = { kind: 'settings' | 'menu' | 'permission'; on: boolean }

/** Only the drawing, for rows that are switches themselves. `Switch` is the control. */
export function SwitchTrack({ kind, on }: SwitchTrackProps) {
  return <span className="kit-switch-track" data-kind={kind} data-on={on} aria-hidden="true" />
}
