/** What the page of an orb may say to its panel. The orb is always the panel's own, whatever a message claims. */
import { withoutWaiting } from '../../window-bridge/bridge-transport.ts'
import { settle } from '../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'

/**
 * The panel makes this anew for each message, so isClicked tells of the moment when the message
 * came in, not of when its turn comes.
 */
type Panel = {
  orbId: string
  bridge: Pick<TarvioBridge, 'orbBridge' | 'orbToolResult' | 'orbStorageSet' | 'orbStorageGet' | 'openExternal'>
  /** To the page that has spoken. */
  post: (message: object) => void
  /** The user has just clicked in the orb. */
  isClicked: boolean
}

/**
 * Sorts a message by its type and checks each field before use; what fits no branch is dropped
 * without an answer. Only orbBridge and orbStorageGet are awaited, so only they hold on to a turn
 * in the panel's CallTurns.
 */
export async function answerOrb({ orbId, bridge, post, isClicked }: Panel, message: unknown): Promise<void> {
  if (!isRecord(message)) return
  const { type, id, namespace, method, params, key, value } = message
  if (type === 'orb_sdk_request' && isNumber(id) && isText(namespace) && isText(method)) {
    // A refused call becomes an answer with an error, so the page hears of it under the same id.
    // Bytes are read as JSON text, and params that are no record become an empty one.
    const answer = await bridge.orbBridge(orbId, namespace, method, isRecord(params) ? params : {}).then(
      (result) => ({ result: result instanceof Uint8Array ? JSON.parse(new TextDecoder().decode(result)) : result }),
      (error) => ({ error: error instanceof Error ? error.message : 'Unknown error' }),
    )
    post({ type: 'orb_sdk_response', id, ...answer })
  } else if (type === 'orb_tool_result' && message.toolCallId) {
    withoutWaiting(bridge.orbToolResult(orbId, message.toolCallId, message.result))
  } else if (type === 'orb_storage_set' && isText(key) && key && isText(value)) {
    // The key may not be empty, but the value may.
    withoutWaiting(bridge.orbStorageSet(orbId, key, value))
  } else if (type === 'orb_storage_get' && isText(key) && key) {
    const read = await settle(bridge.orbStorageGet(orbId, key))
    if (read.ok) post({ type: 'orb_storage_result', key, value: read.value })
  } else if (type === 'orb_sdk_ready') {
    post({ type: 'orb_theme_update', theme: currentTheme() })
  } else if (type === 'orb_open_link' && isText(message.url) && isClicked) {
    // Without a recent click in the orb, the link is ignored.
    withoutWaiting(bridge.openExternal(message.url))
  }
}

function currentTheme(): 'dark' | 'light' {
  const { classList } = document.documentElement
  // A class on the root element goes before the system's setting, and light before dark. With
  // neither class, the system decides.
  if (classList.contains('light')) return 'light'
  return classList.contains('dark') || matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
}
