/** The cloud worker and, below `/fapi`, the hosted sign-in service, in which one user has a session. */
import { sessionJwt } from '../../renderer/sign-in/test-kit.ts'
import { json, startOutside } from './outside.ts'

const PAGE_ORIGIN = {
  'access-control-allow-origin': 'http://tarvio.localhost',
  'access-control-allow-credentials': 'true',
}
const LATER = 4_000_000_000

export async function startHostedService() {
  const service = await startOutside()
  const answer = (route: string, body: unknown) => service.on(route, json(body, 200, PAGE_ORIGIN))
  for (const list of ['accounts', 'apps']) answer(`GET pipedream/${list}`, { items: [] })
  const token = { object: 'token', jwt: sessionJwt({ sub: 'user_1', sid: 'sess_1', iat: 1, exp: LATER }) }
  const email = { id: 'mail_1', email_address: 'ada@example.com', verification: { status: 'verified' }, linked_to: [] }
  const user = {
    object: 'user',
    id: 'user_1',
    first_name: 'Ada',
    last_name: 'Lovelace',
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
  const session = {
    object: 'session',
    id: 'sess_1',
    status: 'active',
    user,
    public_user_data: { first_name: 'Ada', last_name: 'Lovelace', identifier: email.email_address, user_id: user.id },
    last_active_token: token,
    expire_at: LATER * 1_000,
    abandon_at: LATER * 1_000,
    last_active_at: 1,
    created_at: 1,
    updated_at: 1,
  }
  const client = { object: 'client', id: 'client_1', sessions: [session], last_active_session_id: session.id }

  answer('GET public/config', {
    clerkPublishableKey: `pk_live_${Buffer.from('service.example$').toString('base64')}`,
    clerkProxyUrl: `${service.base}/fapi`,
  })
  answer('POST auth/machine-token', { token: 'machine-token' })
  answer('GET pipedream/configured', { configured: false })
  answer('GET fapi/v1/environment', environment)
  answer('GET fapi/v1/client', { response: client, client: null })
  answer(`POST fapi/v1/client/sessions/${session.id}/tokens`, token)
  return service
}

const attribute = { enabled: true, used_for_first_factor: true, first_factors: ['email_code'], verifications: [] }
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
