/**
 * Draws a row of toggle buttons, one for no icon and one for each preset, and hands the clicked
 * icon, or null, to the parent, which alone holds the choice.
 */
const CHANNEL_ICON_PRESETS = ['\u{1F5C2}', '💬', '📣', '🚀', '🧪', '🧠', '📚', '🎯', '\u{1F6E0}', '🔔', '⚡', '🌙']

type ChannelIconPickerProps = { value: string | null; onChange: (icon: string | null) => void }

export function ChannelIconPicker({ value, onChange }: ChannelIconPickerProps) {
  return (
    <div className="channel-icons">
      {[null, ...CHANNEL_ICON_PRESETS].map((icon) => (
        <button
          key={icon}
          type="button"
          title={icon ?? 'No icon'}
          aria-pressed={icon === value}
          onClick={() => onChange(icon)}
        >
          {icon ?? '—'}
        </button>
      ))}
    </div>
  )
}
