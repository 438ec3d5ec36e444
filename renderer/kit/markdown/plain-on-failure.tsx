import { Component, type ReactNode } from 'react'

type PlainOnFailureProps = { text: string; children: ReactNode }

/**
 * Shows a text as it is written when it cannot be drawn. It would otherwise take the whole page with it, at each opening of
 * its conversation.
 */
export class PlainOnFailure extends Component<PlainOnFailureProps, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override render() {
    return this.state.hasFailed ? <p>{this.props.text}</p> : this.props.children
  }
}
