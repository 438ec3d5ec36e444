/*
 * Draws the label that moves with the pointer while an agent or a department is dragged. The two
 * exported components only pick the text, then hand it with the starting point to one shared
 * element. That element listens to the pointer itself and is placed in the document body, outside
 * the board.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { levels } from '../../kit/index.ts'
import { type DepartmentView, getDepartmentDisplayName } from '../chart-view.ts'
import { counted } from '../counted.ts'
import type { Point } from './use-kanban-drag.ts'

export function AgentGhost({ agent: { name, role }, at }: { agent: AgentStatusRow; at: Point }) {
  return (
    <Ghost kind="agent" at={at}>
      <i />
      <span>
        {name}
        <small>{role || 'Agent'}</small>
      </span>
    </Ghost>
  )
}

export function DepartmentGhost({ department, at }: { department: DepartmentView; at: Point }) {
  return (
    <Ghost kind="department" at={at}>
      <span>
        {getDepartmentDisplayName(department)}
        <small>{counted(department.agentIds.length, 'agent')}</small>
      </span>
    </Ghost>
  )
}

/** Follows the pointer by itself, so that the board is drawn anew only when something else is pointed at. */
function Ghost({ kind, at, children }: { kind: 'agent' | 'department'; at: Point; children: ReactNode }) {
  // `at` counts only for the first drawing; from then on the listener below sets the point.
  const [{ x, y }, setPoint] = useState(at)
  useEffect(() => {
    const follow = ({ clientX, clientY }: PointerEvent) => setPoint({ x: clientX, y: clientY })
    document.addEventListener('pointermove', follow)
    return () => document.removeEventListener('pointermove', follow)
  }, [])
  // In the body, no scrolling or clipping parent on the board can cut it off.
  return createPortal(
    <div
      className="departments-ghost"
      data-kind={kind}
      style={{ left: x, top: y, zIndex: levels.toast }}
      aria-hidden="true"
    >
      {children}
    </div>,
    document.body,
  )
}
