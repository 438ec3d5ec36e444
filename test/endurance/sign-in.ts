/** Signs a user in as the wizard does it, from any page of the app, also while somebody else is signed in. */
import { randomUUID } from 'node:crypto'
import type { Page } from 'playwright-core'
import type { SignInTicket } from '../../main/account-service/pending-sign-in.ts'
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'

/** Of the page. */
declare const tarvio: TarvioBridge

export async function signIn(page: Page, email: string): Promise<void> {
  const session = randomUUID()
  const service = await page.evaluate(async (id) => {
    const { workerBaseUrl } = await tarvio.auth.getConfig()
    await tarvio.openExternal(`${workerBaseUrl}/desktop-auth.html?session=${id}`)
    return workerBaseUrl
  }, session)
  const form = await (await fetch(`${service}/desktop-auth.html?session=${session}`)).text()
  const [, key = ''] = /name="key" value="([^"]+)"/.exec(form) ?? []
  await fetch(`${service}/desktop-auth.html`, { method: 'POST', body: new URLSearchParams({ session, key, email }) })
  const ticket = (await (await fetch(`${service}/poll/${session}`)).json()) as SignInTicket
  const notice = { userId: ticket.userId, jwt: ticket.sessionJwt, ...ticket.account }
  const answer = page.evaluate((signedIn) => tarvio.auth.notifySignedIn(signedIn), notice)
  await answer.catch(() => {}) // the page of an account that is left goes before the answer comes
}
