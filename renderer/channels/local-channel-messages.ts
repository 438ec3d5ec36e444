/** Tells the open channel of what the user has just posted, before the main process does. */
import type { ChannelMessage } from '../../window-bridge/channels.ts'

const LOCAL_CHANNEL_MESSAGE_POSTED = 'local-channel-message-posted'
const localChannelMessageBus = new EventTarget()

export function publishLocalChannelMessagePosted(message: ChannelMessage) {
  localChannelMessageBus.dispatchEvent(new CustomEvent(LOCAL_CHANNEL_MESSAGE_POSTED, { detail: message }))
}

/** Returns what ends it. */
export function onLocalChannelMessagePosted(listener: (message: ChannelMessage) => void): () => void {
  const hear = (event: Event) => listener((event as CustomEvent<ChannelMessage>).detail)
  localChannelMessageBus.addEventListener(LOCAL_CHANNEL_MESSAGE_POSTED, hear)
  return () => localChannelMessageBus.removeEventListener(LOCAL_CHANNEL_MESSAGE_POSTED, hear)
}
