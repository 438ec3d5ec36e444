import { createElement } from 'react'
import { toolDrawingKey } from './tool-drawing-key.ts'
import { TOOL_DRAWINGS, type ToolDrawing } from './tool-drawings.ts'
import './tool-icon.css'

type ToolIconProps = {
  /** As the model or a coding CLI calls the tool, such as "read_file", "Bash" or "mcp__browser__click". */
  name: string
  size?: number
  /** Any CSS colour; the third text colour when left out. */
  color?: string
}

const unknownTool: ToolDrawing = [['circle', { cx: 12, cy: 12, r: 2, fill: 'currentColor', stroke: 'none' }]]

export function ToolIcon({ name, size = 12, color }: ToolIconProps) {
  const key = toolDrawingKey(name)
  const drawing: ToolDrawing = key ? TOOL_DRAWINGS[key] : unknownTool
  return (
    <span className="kit-tool-icon" style={{ color }}>
      <svg width={size} height={size} viewBox="0 0 24 24" aria-hidden="true">
        {drawing.map(([tag, attributes], index) => createElement(tag, { key: index, ...attributes }))}
      </svg>
    </span>
  )
}
