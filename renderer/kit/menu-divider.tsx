/*
 * Draws a rule for menus, styled by the rows' own stylesheet.
 */
import './menu-row.css'

export function MenuDivider() {
  return <hr className="kit-menu-divider" />
}
