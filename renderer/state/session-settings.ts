/** The choices in the overlay that follow the user to other devices. */
import type { SessionStore } from './session-store.ts'
import type { SessionState } from './session-store-types.ts'

const FOLLOWING = ['assistantMode', 'permissionMode', 'ghostMode', 'preferredModel', 'chatMode'] as const
export type SessionExtras = Pick<SessionState, (typeof FOLLOWING)[number]>

export function sessionExtras(state: SessionState): SessionExtras {
  const { assistantMode, permissionMode, ghostMode, preferredModel, chatMode } = state
  return { assistantMode, permissionMode, ghostMode, preferredModel, chatMode }
}

/** Tells of them. Returns the function that ends it. */
export function pushSessionSettingsOnChange(store: SessionStore, push: () => void): () => void {
  return store.subscribe((now, before) => {
    if (now.staticInfo !== before.staticInfo) return // what the main process tells at the start, the user has not chosen
    if (FOLLOWING.some((choice) => now[choice] !== before[choice])) push()
  })
}
