/** The toolbar's own drawings. */
import { LineDrawing } from '../kit/index.ts'

/**
 * Without a size, undefined is passed on and LineDrawing decides.
 */
type IconProps = { size?: number }

/**
 * The side figures mirror each other about x = 12: the heads at 4.75 and 19.25 are both 7.25 away.
 * Move them together.
 */
export function AgentDashboardIcon({ size }: IconProps) {
  return (
    <LineDrawing size={size} stroke={1.4}>
      <circle cx="12" cy="8" r="3.25" />
      <path d="M6.5 19v-.75a5.5 5.5 0 0 1 11 0V19" />
      <circle cx="4.75" cy="10.25" r="2" />
      <path d="M1.5 17.5c0-2 1.1-3.4 2.9-3.75" />
      <circle cx="19.25" cy="10.25" r="2" />
      <path d="M22.5 17.5c0-2-1.1-3.4-2.9-3.75" />
    </LineDrawing>
  )
}

/**
 * The rear window's outline stops at the front one's left and top edges, at (10.5, 16.5) and
 * (19.5, 9.25), so that no line shows through. Whoever moves the rectangle has to move those ends
 * too.
 */
export function TabConnectorIcon({ size }: IconProps) {
  return (
    <LineDrawing size={size}>
      <path d="M10.5 16.5H4.25A1.75 1.75 0 0 1 2.5 14.75v-9.5c0-.97.78-1.75 1.75-1.75h13.5c.97 0 1.75.78 1.75 1.75v4" />
      <path d="M2.5 7h17" />
      <rect x="10.5" y="9.25" width="11" height="11.25" rx="1.5" />
      <path d="M10.5 12.25h11M13 17.75h6" />
      <rect x="13" y="14.25" width="1.75" height="1.75" rx=".25" />
      <path d="M16.5 15.1H19" />
    </LineDrawing>
  )
}

/**
 * One path draws the four corners, each begun by its own M, around the circle in the middle.
 */
export function ScreenshotIcon({ size }: IconProps) {
  return (
    <LineDrawing size={size}>
      <path d="M3.5 8.5v-3c0-1.1.9-2 2-2h3M15.5 3.5h3a2 2 0 0 1 2 2v3M20.5 15.5v3a2 2 0 0 1-2 2h-3M8.5 20.5h-3a2 2 0 0 1-2-2v-3" />
      <circle cx="12" cy="12" r="3.25" />
    </LineDrawing>
  )
}

/**
 * The outline is one closed path of mostly relative steps, so a changed step shifts what follows,
 * up to the next absolute coordinate.
 */
export function SkillsIcon({ size }: IconProps) {
  return (
    <LineDrawing size={size}>
      <path d="M9.25 5.5a2.25 2.25 0 1 1 4.5 0c0 .35-.1.7-.2 1h4.2c.7 0 1.25.55 1.25 1.25v3.7c.3-.13.65-.2 1-.2a2.25 2.25 0 1 1 0 4.5c-.35 0-.7-.07-1-.2v3.7c0 .7-.55 1.25-1.25 1.25H5.25C4.55 20.5 4 19.95 4 19.25v-3.7c.3.13.65.2 1 .2a2.25 2.25 0 1 0 0-4.5c-.35 0-.7.07-1 .2v-3.7c0-.7.55-1.25 1.25-1.25h4.2c-.12-.3-.2-.65-.2-1Z" />
    </LineDrawing>
  )
}

/**
 * The ellipse has the circle's radius of 8.5 as its rx, so its ends touch the outline.
 */
export function OrbIcon({ size, color }: IconProps & { color?: string }) {
  return (
    <LineDrawing size={size} color={color}>
      <circle cx="12" cy="12" r="8.5" />
      <ellipse cx="12" cy="12" rx="8.5" ry="3" />
      <path d="M6.75 8.25A6.5 6.5 0 0 1 9.5 6" />
    </LineDrawing>
  )
}
