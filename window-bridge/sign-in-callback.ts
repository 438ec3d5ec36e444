/** With this address an identity provider leads back into the app; the main process listens there. */
import type { AuthCallbackParams } from './sign-in.ts'

export const LOOPBACK_CALLBACK_ADDRESS = 'http://127.0.0.1:8590/auth-callback'

/** Under which keys the callback's values stand in an address. */
export const CALLBACK_KEYS: Record<keyof AuthCallbackParams, string> = {
  code: 'code',
  state: 'state',
  status: '__clerk_status',
  ticket: '__clerk_ticket',
  createdSession: '__clerk_created_session',
  dbJwt: '__clerk_db_jwt',
}
