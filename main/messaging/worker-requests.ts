/** Sign-ins that begin in the user's browser and end at the cloud worker, where their result waits for the app. */
import { createHash } from 'node:crypto'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import type { AnswerRequest } from '../app/page-calls.ts'
import { siteIconAddress } from '../app/site-icons.ts'
import { withoutQuery } from '../app/web-addresses.ts'
import type { CloudWorker } from '../connectors/index.ts'
import type { CustomMcpServers } from '../mcp/custom-servers/custom-mcp-servers.ts'
import { parseJson } from '../parse-json.ts'
import {
  ensureAccount,
  type MessagingRequestDependencies,
  saveSlackTokens,
  storeSlackWorkspace,
} from './messaging-requests.ts'

const CONNECT_TIMEOUT_MS = 30_000

/**
 * `externalChannels` and `now` aren't read here: the whole object goes on to `ensureAccount` and
 * `storeSlackWorkspace`, which are given nothing else to work with.
 */
type Dependencies = Pick<MessagingRequestDependencies, 'externalChannels' | 'getUserDataRoot' | 'now' | 'log'> & {
  cloudWorker: Pick<CloudWorker, 'generateSessionId' | 'pollWorker'>
  workerBaseUrl: string
  fetch: typeof fetch
  /** Answers whether it was a web address that could be opened. */
  openInBrowser: (address: string) => Promise<boolean>
  customMcpServers: Pick<CustomMcpServers, 'addCustomMcpServer'>
  connectorsChanged: () => void
}

/**
 * A sign-in takes two requests: one makes a session, opens the browser and returns the session,
 * and another waits at the worker with it. When the browser doesn't open, the Slack start throws,
 * while Composio answers with `ok: false`.
 */
export function answerWorkerRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { cloudWorker, workerBaseUrl, openInBrowser, getUserDataRoot, log } = dependencies
  answer('worker:slack-oauth-start', async () => {
    const session = cloudWorker.generateSessionId()
    const address = `${workerBaseUrl}/oauth/slack/start?session=${encodeURIComponent(session)}`
    // Whoever knows the session can collect the tokens in the app's place.
    log(`[worker:slack-oauth-start] opening ${withoutQuery(address)}`)
    // Or the user would wait for minutes for a page that nobody sees.
    if (!(await openInBrowser(address))) throw new Error('Failed to open browser for OAuth')
    return { session }
  })
  answer('worker:poll-oauth-result', (session) => collectSignIn(session, dependencies))
  answer('worker:composio-connect', (provider, userExternalId) =>
    connectComposio(provider, userExternalId, dependencies),
  )
  answer('worker:composio-complete', (session, displayName) => completeComposio(session, displayName, dependencies))
  // The user's data folder decides the id, so it stays the same as long as the folder does. Only
  // 16 hex digits of the hash are given out, not the path.
  answer('worker:user-external-id', () => ({
    userExternalId: createHash('sha256').update(getUserDataRoot()).digest('hex').slice(0, 16),
  }))
}

/** That may take minutes, and whoever has signed in to Tarvio meanwhile must not get what another user has allowed. */
async function waitForBrowser(session: string, { cloudWorker, getUserDataRoot }: Dependencies) {
  // Noted before the wait, as a later look would compare the new account with itself. After a
  // change even a successful result is dropped.
  const account = getUserDataRoot()
  const result = await cloudWorker.pollWorker(session)
  return getUserDataRoot() === account ? result : { ok: false as const, reason: 'The account has changed meanwhile.' }
}

/**
 * Waits first, then checks the kind and the tokens, and only then stores anything, so an early
 * return leaves nothing behind.
 */
async function collectSignIn(session: string, dependencies: Dependencies) {
  const { log } = dependencies
  log('[worker:poll-oauth-result] starting poll')
  const result = await waitForBrowser(session, dependencies)
  // Just the names of the fields are logged, since their values may be tokens.
  const outcome = result.ok
    ? `got ok=true; data keys=${Object.keys(result.data).join(',')}`
    : `failed: ${result.reason}`
  log(`[worker:poll-oauth-result] ${outcome}`)
  // Failures and results of another kind go back to the caller as they came.
  if (!result.ok || result.data['kind'] !== 'slack') return result

  // A field that is missing, no text or only blanks becomes '', so one check for an empty text
  // covers all three.
  const read = (field: string) => {
    const value = result.data[field]
    return isText(value) ? value.trim() : ''
  }
  const [botToken, appToken] = [read('botToken'), read('appToken')]
  if (!botToken || !appToken) return { ok: false as const, reason: 'slack_worker_missing_required_token' }
  // Saved before the account is set up: if saving throws, `ensureAccount` is not reached.
  await saveSlackTokens(botToken, appToken)
  ensureAccount('slack', dependencies)
  const [teamName, teamId, botUserId] = [read('teamName'), read('teamId'), read('botUserId')]
  // Storing needs both fields, while the answer below also carries one without the other.
  if (teamId && teamName) storeSlackWorkspace({ teamId, teamName }, dependencies)
  // The tokens never reach a page.
  const workspace = { ...(teamName && { teamName }), ...(teamId && { teamId }), ...(botUserId && { botUserId }) }
  return { ok: true as const, data: { kind: 'slack', ok: true, credentialsStored: true, ...workspace } }
}

async function connectComposio(
  provider: string,
  userExternalId: string,
  { cloudWorker, workerBaseUrl, fetch, openInBrowser }: Dependencies,
): Promise<Result<{ session: string }>> {
  // Sent to the worker and also returned, so that `worker:composio-complete` can wait for the
  // result under the same session.
  const session = cloudWorker.generateSessionId()
  try {
    const response = await fetch(`${workerBaseUrl}/composio/connect`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ session, provider, userExternalId }),
      signal: AbortSignal.timeout(CONNECT_TIMEOUT_MS),
    })
    // Read before the status is checked, so that an error can quote the worker, as in "502: Bad
    // gateway". The time limit covers this reading too.
    const text = await response.text()
    if (!response.ok) return { ok: false, error: `${response.status}: ${text}` }
    const answer = parseJson(text)
    // A reply without a text as `redirectUrl` gives '', for which the browser isn't tried.
    const address = isRecord(answer) && isText(answer.redirectUrl) ? answer.redirectUrl : ''
    const isOpen = address !== '' && (await openInBrowser(address))
    return isOpen ? { ok: true, session } : { ok: false, error: 'worker returned no redirectUrl' }
  } catch (error) {
    return { ok: false, error: errorMessage(error) }
  }
}

async function completeComposio(session: string, displayName: string, dependencies: Dependencies) {
  const { customMcpServers, connectorsChanged } = dependencies
  const result = await waitForBrowser(session, dependencies)
  if (!result.ok) return { ok: false as const, error: result.reason }
  const { mcpUrl } = result.data
  // A result can be ok and still lack the address, without which there is no server to add.
  if (!isText(mcpUrl) || !mcpUrl) {
    return { ok: false as const, error: 'worker returned no mcpUrl — Composio connection did not complete' }
  }
  const answer = await customMcpServers.addCustomMcpServer({
    name: `${displayName} (Composio)`,
    url: mcpUrl,
    transport: 'streamable-http',
    oauthClientId: null,
    oauthClientSecret: null,
    iconUrl: siteIconAddress(mcpUrl),
  })
  // Announced only once the server has been added; a refusal just goes back to the caller.
  if (answer.ok) connectorsChanged()
  return answer
}
