/** Signs a user in as the wizard does it. */
import { randomUUID } from 'node:crypto'
import type { Page } from 'playwright-core'
import type { SignInTicket } from '../../main/account-service/pending-sign-in.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

const MIN_LEFT_S = 30

/** What the wizard is told once the user has signed in in the browser. */
export type SignedIn = { userId: string; jwt: string } & SignInTicket['account']

export async function signIn(wizard: Page, email: string): Promise<void> {
  await tellSignedIn(wizard, await signInInBrowser(wizard, email))
}

/** Only the wizard opens the sign-in page. What is answered here may be told later, also while somebody else is signed in. */
export async function signInInBrowser(wizard: Page, email: string): Promise<SignedIn> {
  const session = randomUUID()
  const service = await wizard.evaluate(async (id) => {
    const { workerBaseUrl } = await tarvio.auth.getConfig()
    await tarvio.openExternal(`${workerBaseUrl}/desktop-auth.html?session=${id}`)
    return workerBaseUrl
  }, session)
  const form = await (await fetch(`${service}/desktop-auth.html?session=${session}`)).text()
  const [, key = ''] = /name="key" value="([^"]+)"/.exec(form) ?? []
  await fetch(`${service}/desktop-auth.html`, { method: 'POST', body: new URLSearchParams({ session, key, email }) })
  const ticket = (await (await fetch(`${service}/poll/${session}`)).json()) as SignInTicket
  return { userId: ticket.userId, jwt: ticket.sessionJwt, ...ticket.account }
}

export async function tellSignedIn(page: Page, user: SignedIn): Promise<void> {
  const answer = page.evaluate((signedIn) => tarvio.auth.notifySignedIn(signedIn), user)
  await answer.catch(() => {}) // the page of an account that is left goes before the answer comes
}

/** A session lasts for minutes, and on a busy computer a round may take longer. */
export function isStillGood({ jwt }: SignedIn): boolean {
  const { exp } = JSON.parse(Buffer.from(jwt.split('.')[1]!, 'base64url').toString())
  return exp > Date.now() / 1_000 + MIN_LEFT_S
}
