import { Component, type ReactNode } from 'react'

type OnFailureProps = {
  /** What is drawn. When it becomes something else, that is tried. */
  of?: string
  show: (error: unknown) => ReactNode
  children: ReactNode
}
type OnFailureState = { error: unknown; of?: string | undefined }

/** Shows something else in place of what cannot be drawn. It would otherwise take the whole app from the screen. */
export class OnFailure extends Component<OnFailureProps, OnFailureState> {
  override state: OnFailureState = { error: null }

  static getDerivedStateFromProps({ of }: OnFailureProps, state: OnFailureState) {
    return of === state.of ? null : { of, error: null }
  }

  static getDerivedStateFromError(error: unknown) {
    return { error }
  }

  override render() {
    return this.state.error === null ? this.props.children : this.props.show(this.state.error)
  }
}
