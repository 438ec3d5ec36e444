/*
 * Lays out the bottom row of the overlay: the toolbar, the input with the sharing pill above it
 * when there is one, and the handle for dragging the window.
 */
import { InputBar } from '../chat/composer/input-bar.tsx'
import { Surface } from '../kit/index.ts'
import { useSessionStore } from '../stores.ts'
import { SharingPill, useIsSharing } from './sharing-pill.tsx'
import { Toolbar } from './toolbar.tsx'
import './composer-row.css'

export function ComposerRow() {
  const isExpanded = useSessionStore((state) => state.isExpanded)
  // The hook stands before the &&: the other way round it would be skipped while collapsed, and
  // React needs the same hooks at every render.
  const hasPill = useIsSharing() && isExpanded
  return (
    <div className="composer-row">
      <Toolbar />
      <Surface look="bare" className="composer-row-middle">
        {hasPill && <SharingPill on="composer" />}
        <Surface look="pill" className="composer-pill" data-below-pill={hasPill}>
          <InputBar />
        </Surface>
      </Surface>
      <Surface look="bare" className="drag-handle-zone" title="Drag window">
        <div className="drag-handle-out" />
      </Surface>
    </div>
  )
}
