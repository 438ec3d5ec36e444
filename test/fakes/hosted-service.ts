/**
 * The cloud worker and, below `/fapi`, the hosted sign-in service. One user at a time has a session there, in all apps that
 * are led to it; another signs in through the page that the wizard opens.
 */
import { sessionJwt } from '../../renderer/sign-in/test-kit.ts'
import { CloudWorker } from './cloud-worker.ts'
import { json, startOutside } from './outside.ts'

/**
 * With credentials allowed, a browser insists on a named origin and refuses `*`.
 */
const PAGE_ORIGIN = {
  'access-control-allow-origin': 'http://tarvio.localhost',
  'access-control-allow-credentials': 'true',
}
/**
 * In seconds; sessionOf() multiplies it by 1,000 for fields that count milliseconds.
 */
const LATER = 4_000_000_000

export const HOSTED_USERS = {
  ada: { id: 'user_1', first_name: 'Ada', last_name: 'Lovelace', email: 'ada@example.com' },
  ben: { id: 'user_2', first_name: 'Ben', last_name: 'Franklin', email: 'ben@example.com' },
}
type UserName = keyof typeof HOSTED_USERS

/**
 * `signedIn` is the state that the routes share: the sign-in and sign-out routes write it, and
 * client() reads it whenever an answer is built. It starts with ada, so an app led here finds a
 * session at once.
 */
export async function startHostedService() {
  const service = await startOutside()
  const cloud = new CloudWorker(service)
  let signedIn: UserName | null = 'ada'
  // `body` is a function, called per request, so an answer shows who is signed in at that moment
  // and not at registration.
  const answer = (route: string, body: () => unknown) =>
    service.on(route, (call, response) => json(body(), 200, PAGE_ORIGIN)(call, response))
  // Signed out, the list of sessions is empty and the last active one is null.
  const client = () => {
    const sessions = signedIn ? [sessionOf(signedIn)] : []
    return { object: 'client', id: 'client_1', sessions, last_active_session_id: sessions[0]?.id ?? null }
  }

  // Built after the service has started, since the proxy address contains its base. The key
  // carries a host name in base64 with a closing `$`, the form that Clerk's publishable keys have.
  const config = {
    clerkPublishableKey: `pk_live_${Buffer.from('service.example$').toString('base64')}`,
    clerkProxyUrl: `${service.base}/fapi`,
  }
  answer('GET public/config', () => config)
  answer('POST auth/machine-token', () => ({ token: 'machine-token' }))
  answer('GET pipedream/configured', () => ({ configured: false }))
  for (const list of ['accounts', 'apps']) answer(`GET pipedream/${list}`, () => ({ items: [] }))
  answer('GET fapi/v1/environment', () => environment)
  answer('GET fapi/v1/client', () => ({ response: client(), client: null }))
  for (const name of Object.keys(HOSTED_USERS) as UserName[]) {
    // A new token is made for each request, so an app can renew one before its minute is over.
    // These routes exist for both users, whoever is signed in.
    answer(`POST fapi/v1/client/sessions/${sessionId(name)}/tokens`, () => tokenOf(name))
    answer(`POST fapi/v1/client/sessions/${sessionId(name)}/touch`, () => ({
      response: sessionOf(name),
      client: client(),
    }))
  }

  // Who signs in is chosen on the page in the user's browser, and the wizard gets a ticket for them.
  const tickets = new Map<string, UserName>()
  service.on('GET desktop-auth.html', ({ url }, response) => {
    const { searchParams } = new URL(url, service.base)
    // The first visit has no `as` and shows a link per user. Each link repeats the address with
    // `&as=` added, so following one comes back here with a name, which is stored under the same
    // session.
    const name = searchParams.get('as') as UserName | null
    if (name) tickets.set(searchParams.get('session')!, name)
    const links = Object.keys(HOSTED_USERS).map((user) => `<p><a href="${url}&as=${user}">Sign in as ${user}</a>`)
    response.writeHead(200, { 'content-type': 'text/html' })
    response.end(name ? 'You can return to Tarvio' : links.join(''))
  })
  service.on('GET poll/*', ({ url }, response) => {
    // The last part of the path is the session. Until a user is chosen the answer is pending;
    // afterwards the ticket stays, so repeated polls get it again.
    const name = tickets.get(url.split('/').at(-1)!)
    // The user's name serves as the sign-in token: 'ben' goes out here and comes back as `ticket`
    // in the sign-in request.
    const ticket = name && { kind: 'desktop-auth', ok: true, userId: HOSTED_USERS[name].id, signInToken: name }
    json(ticket ?? { ok: false, pending: true }, 200, PAGE_ORIGIN)({} as never, response)
  })
  service.on('POST fapi/v1/client/sign_ins', (call, response) => {
    // Must come before client(), so that the answer already contains the new session. With ticket
    // 'ben', ada's session is replaced and the created one is 'sess_ben'.
    signedIn = new URLSearchParams(`${call.body}`).get('ticket') as UserName
    const signIn = { object: 'sign_in', id: 'sign_in_1', status: 'complete', created_session_id: sessionId(signedIn) }
    json({ response: signIn, client: client() }, 200, PAGE_ORIGIN)(call, response)
  })
  answer('POST fapi/v1/client/sessions', () => {
    signedIn = null // as the kit signs out
    return { response: client(), client: null }
  })
  return {
    ...service,
    cloud,
    /** The next page does not reach it at first. */
    comeLate: () => service.on('GET public/config', json({}, 503, PAGE_ORIGIN), json(config, 200, PAGE_ORIGIN)),
  }
}

/**
 * Routes and session objects both take the id from here; if they differed, the token and touch
 * requests would miss their routes.
 */
const sessionId = (name: UserName) => `sess_${name}`

/** As short-lived as the real ones. */
function tokenOf(name: UserName) {
  const now = Math.floor(Date.now() / 1_000)
  // `sub` is the key under which CloudWorker keeps the account, so ada's rows are in
  // `cloud.of('user_1')`. Times are in seconds; once the 60 are over, the worker answers 401.
  const claims = { sub: HOSTED_USERS[name].id, sid: sessionId(name), iat: now, exp: now + 60 }
  return { object: 'token', jwt: sessionJwt(claims) }
}

function sessionOf(name: UserName) {
  // Splits off the address, which goes into an object of its own, so `names` keeps the id and both
  // names and can be spread into the user.
  const { email: address, ...names } = HOSTED_USERS[name]
  const email = { id: 'mail_1', email_address: address, verification: { status: 'verified' }, linked_to: [] }
  const user = {
    object: 'user',
    ...names,
    primary_email_address_id: email.id,
    email_addresses: [email],
    phone_numbers: [],
    web3_wallets: [],
    external_accounts: [],
    enterprise_accounts: [],
    passkeys: [],
    organization_memberships: [],
    created_at: 1,
    updated_at: 1,
  }
  return {
    object: 'session',
    id: sessionId(name),
    status: 'active',
    user,
    public_user_data: { ...names, identifier: address, user_id: names.id },
    last_active_token: tokenOf(name),
    expire_at: LATER * 1_000,
    abandon_at: LATER * 1_000,
    last_active_at: 1,
    created_at: 1,
    updated_at: 1,
  }
}

const attribute = { enabled: true, used_for_first_factor: true, first_factors: ['email_code'], verifications: [] }
/**
 * One session at a time, in keeping with the single `signedIn` above. Being read when a request
 * arrives, this may stand below the function that serves it.
 */
const environment = {
  auth_config: { single_session_mode: true },
  display_config: { object: 'display_config', id: 'display_1', application_name: 'Tarvio' },
  user_settings: {
    attributes: { email_address: attribute, first_name: { enabled: true }, last_name: { enabled: true } },
    actions: {},
    social: {},
    sign_in: { second_factor: {} },
    sign_up: {},
    password_settings: {},
  },
  organization_settings: { enabled: false },
}
