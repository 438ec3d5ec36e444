/** Where the user connects Telegram, WhatsApp and Slack, and lets people in. */
export { ConnectionsPanel } from './connections-panel.tsx'
export { MessagingBridgesCard } from './messaging-bridges-card.tsx'
