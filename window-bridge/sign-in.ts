import type { Result } from './result.ts'

/** What an identity provider sent back to the app; `url` is the callback address. */
export type AuthCallbackPayload = { url: string; params: AuthCallbackParams }

export type AuthCallbackParams = {
  code?: string
  state?: string
  status?: string
  ticket?: string
  createdSession?: string
  dbJwt?: string
}

/** What the page knows once the user has a session; `jwt` is the session's token. */
export type SignInNotice = {
  jwt: string
  userId: string
  email?: string | null
  name?: string | null
  givenName?: string | null
  pictureUrl?: string | null
  /** The page found the session when it loaded. It may have been left over, so it never takes another user's place. */
  isEarlierSession?: boolean
}

/** The answer for such a session when somebody else is signed in. */
export const OTHER_USER_SIGNED_IN = 'other_user_signed_in'

export type SignInRequests = {
  'auth:notify-signed-in': (notice: SignInNotice) => Result
  'auth:notify-signed-out': () => { ok: boolean }
  'auth:get-config': () => { workerBaseUrl: string }
}

export type SignInPushes = {
  'auth:callback': [callback: AuthCallbackPayload]
}
