import * as icons from './icons.ts'

type ToolIconProps = {
  /** As the model or a coding CLI calls the tool, such as "read_file", "Bash" or "mcp__browser__click". */
  name: string
  size?: number
  /** Any CSS colour; the third text colour when left out. */
  color?: string
}

export function ToolIcon({ size = 12, color }: ToolIconProps) {
  return (
    <span style={{ color }}>
      <icons.file size={size} />
    </span>
  )
}
