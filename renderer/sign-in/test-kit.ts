/** The hosted sign-in service's kit as the tests need it, and its session tokens. */
import type { Clerk } from '@clerk/clerk-js/no-rhc'

/**
 * Only the middle part carries data, the claims as base64url JSON, so code that reads `sub` from
 * the token finds what the test passed in.
 */
export function sessionJwt(claims: object): string {
  return `e30.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.c2ln`
}

export function hostedUser(id: string, emailAddress = `${id}@example.com`) {
  const email = { emailAddress }
  const names = { fullName: null, firstName: null, lastName: null, username: id }
  return { id, primaryEmailAddress: email, emailAddresses: [email], ...names, imageUrl: '' }
}

/** Signs in whomever a ticket names. */
export class FakeClerk {
  loaded = true
  user: ReturnType<typeof hostedUser> | null = null
  session: { id: string; getToken(): Promise<string> } | null = null
  readonly client = {
    signIn: { create: async ({ ticket }: { ticket: string }) => this.createSession(ticket) },
    sessions: [] as { id: string; getToken(): Promise<string> }[],
  }

  /**
   * The error's wording matters: the sign-in looks for "already signed in" in it and then turns to
   * the existing session. A new session is only listed here; `session` stays null until
   * `setActive` picks it by id.
   */
  createSession(userId: string) {
    if (this.session) throw new Error("You're already signed in.")
    this.client.sessions = [{ id: `session-${userId}`, getToken: async () => sessionJwt({ sub: userId }) }]
    this.user = hostedUser(userId)
    return { status: 'complete', createdSessionId: `session-${userId}` }
  }

  async setActive({ session }: { session: string }) {
    this.session = this.client.sessions.find(({ id }) => id === session) ?? null
  }

  async signOut() {
    this.client.sessions = []
    this.session = null
    this.user = null
  }

  asClerk(): Clerk {
    // The cast hides that only the members above exist; a sign-in that uses more of the kit needs
    // them added here.
    return this as unknown as Clerk
  }
}
