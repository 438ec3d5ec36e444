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

export type SignInPushes = {
  'auth:callback': [callback: AuthCallbackPayload]
}
