/** What other views show as the conversation does. */

export { AssistantMessage, AssistantMessage2 } from './assistant-message.tsx'
export { AttachmentPreviews } from './attachment-previews.tsx'
export { ConversationView } from './conversation-view.tsx'
export { InlineWidget } from './inline-widget.tsx'
export { MentioningText } from './mentioning-text.tsx'
export { splitMentions, stripMentionsTrailer } from './mentions.ts'
export { NearItem } from './near-item.tsx'
export { NearItems } from './near-items.ts'
export { pinToEnd } from './pinned-scroll.ts'
export { ThinkingIndicator } from './thinking-indicator.tsx'
export { ThoughtBlock } from './thought-block.tsx'
export { getFaviconUrl, getFaviconUrl as getFaviconUrlCV, hostnameOf } from './web-addresses.ts'
