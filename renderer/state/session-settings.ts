/** The choices in the overlay that follow the user to other devices. */
import type { SessionStore } from './session-store.ts'
import type { SessionState } from './session-store-types.ts'

const FOLLOWING = ['assistantMode', 'permissionMode', 'ghostMode', 'preferredModel', 'chatMode'] as const
export type SessionExtras = Pick<SessionState, (typeof FOLLOWING)[number]>

type SettingsSync = {
  registerSessionExtrasProvider(provide: () => SessionExtras): void
  scheduleSettingsPush(): void
}

/** Lets the account's cloud settings follow. Returns the function that ends it. */
export function pushSessionSettingsOnChange(store: SessionStore, sync: SettingsSync): () => void {
  sync.registerSessionExtrasProvider(() => {
    const { assistantMode, permissionMode, ghostMode, preferredModel, chatMode } = store.getState()
    return { assistantMode, permissionMode, ghostMode, preferredModel, chatMode }
  })
  return store.subscribe((now, before) => {
    if (FOLLOWING.some((choice) => now[choice] !== before[choice])) sync.scheduleSettingsPush()
  })
}
