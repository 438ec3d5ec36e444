import { Component, type ReactNode } from 'react'
import { errorMessage } from '../../../window-bridge/result.ts'
import { MapMessage } from './map-message.tsx'

/** Says why a canvas cannot be shown, and leaves the rest of the page as it is. */
export class CanvasFailure extends Component<{ children: ReactNode }, { error: unknown }> {
  override state = { error: null }

  static getDerivedStateFromError(error: unknown) {
    return { error }
  }

  override render() {
    if (this.state.error === null) return this.props.children
    return <MapMessage isFailure>The map can't be shown in 3D here: {errorMessage(this.state.error)}</MapMessage>
  }
}
