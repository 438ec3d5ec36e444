/** Who is signed in on this device, as `account.json` of the mounted profile keeps it. */
export type TarvioAccount = {
  email: string
  name: string | null
  pictureUrl: string | null
  givenName: string | null
  signedInAt: number
}

/** `signInConfigured` tells whether this installation offers a sign-in with Google. */
export type AccountInfo = { account: TarvioAccount | null; signInConfigured: boolean }

export type AccountRequests = {
  'tarvio:account-get': () => AccountInfo
  'tarvio:account-sign-in': () => { success: true; account: TarvioAccount } | { success: false; error: string }
  'tarvio:account-sign-out': () => { success: boolean }
}

export type AccountPushes = {
  /** null after a sign-out. */
  'tarvio:account-changed': [account: TarvioAccount | null]
}
