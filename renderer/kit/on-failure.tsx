import { Component, type ReactNode } from 'react'

type OnFailureProps = { show: (error: unknown) => ReactNode; children: ReactNode }

/** Shows something else in place of what cannot be drawn. It would otherwise take the whole app from the screen. */
export class OnFailure extends Component<OnFailureProps, { error: unknown }> {
  override state = { error: null }

  static getDerivedStateFromError(error: unknown) {
    return { error }
  }

  override render() {
    return this.state.error === null ? this.props.children : this.props.show(this.state.error)
  }
}
