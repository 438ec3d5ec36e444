import type { TabMessage } from '../../state/session-tab.ts'

type SystemMessageProps = {
  message: TabMessage
  /** Appears without movement, as the messages of an opened conversation do. */
  skipMotion: boolean
}

export function SystemMessage({ message }: SystemMessageProps) {
  return <p>{message.content}</p>
}
