/** Who is signed in on this device, as `account.json` of the mounted profile keeps it. */
export type TarvioAccount = {
  email: string
  name: string | null
  pictureUrl: string | null
  givenName: string | null
  signedInAt: number
}

export type AccountPushes = {
  /** null after a sign-out. */
  'tarvio:account-changed': [account: TarvioAccount | null]
}
