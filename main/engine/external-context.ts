import { isText, oneOf, orAbsent, recordOf } from '../../window-bridge/shapes.ts'

/** Where a request came from when it was not typed in a chat tab, so that an answer can go back there. */
export type ExternalContext = {
  connector: 'telegram' | 'whatsapp' | 'slack' | 'desktop'
  accountId: string
  threadKey: string
  sourceMessageId?: string
}

/** How the tab of a conversation outside begins, which no page shows. */
export const EXTERNAL_TAB = 'external:'

export function externalTabId({ connector, accountId, threadKey }: ExternalContext): string {
  return `${EXTERNAL_TAB}${connector}:${accountId}:${threadKey}`
}

/** For tools that must answer somewhere although nobody set a context. */
export const DEFAULT_EXTERNAL_CONTEXT: ExternalContext = {
  connector: 'desktop',
  accountId: 'local',
  threadKey: 'main-chat',
}

/** For contexts that were stored, or came from another process. */
export const isExternalContext = recordOf<ExternalContext>({
  connector: oneOf('telegram', 'whatsapp', 'slack', 'desktop'),
  accountId: isText,
  threadKey: isText,
  sourceMessageId: orAbsent(isText),
})
