import { randomBytes } from 'node:crypto'

const GIVEN_UP_AFTER_MS = 15_000

/** What the app learns of a user who has signed in; `account` is what the account record is made of. */
export type SignInTicket = {
  kind: 'desktop-auth'
  ok: true
  userId: string
  signInToken: string
  sessionJwt: string
  account: { email: string; name: string | null; givenName: string | null; pictureUrl: null }
}

/** A sign-in that the app has opened in the browser and whose outcome it asks for about once a second. */
export class PendingSignIn {
  readonly sessionId: string
  /** Stands in the form, so that no other site can send it. */
  readonly formKey = randomBytes(24).toString('base64url')
  readonly #now: () => number
  #askedAt: number
  #ticket: SignInTicket | null = null
  #completed = false

  constructor(sessionId: string, now: () => number) {
    this.sessionId = sessionId
    this.#now = now
    this.#askedAt = now()
  }

  /** A browser may send the form twice, or load the page again afterwards. */
  get completed(): boolean {
    return this.#completed
  }

  /** The app no longer asks: the user chose "Try again" or the time was up, and signing in would lead nowhere. */
  get givenUp(): boolean {
    return !this.#completed && this.#now() - this.#askedAt > GIVEN_UP_AFTER_MS
  }

  complete(ticket: SignInTicket): void {
    this.#ticket = ticket
    this.#completed = true
  }

  /** The app asks; it gets the ticket once. */
  takeTicket(): SignInTicket | null {
    this.#askedAt = this.#now()
    const ticket = this.#ticket
    this.#ticket = null
    return ticket
  }
}
