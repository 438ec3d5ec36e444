import type { DevTools } from './desktop-shell.ts'
import { loginOfProxy } from './user-proxy.ts'

type LoginRequest = { requestId: string; authChallenge: { source?: 'Server' | 'Proxy'; origin: string } }

/**
 * Gives the user's proxy the password that it wants to know; `otherwise` is what happens where a server asks. Hears only of
 * requests that the page's `Fetch.enable` names.
 */
export function answerLogins(page: DevTools, otherwise: 'Default' | 'CancelAuth') {
  const answered = new Set<string>() // a password that is wrong would be asked for again and again
  page.on('Fetch.authRequired', ({ requestId, authChallenge: { source, origin } }: LoginRequest) => {
    const login = source === 'Proxy' && !answered.has(requestId) && loginOfProxy(origin, process.env)
    answered.add(requestId)
    const authChallengeResponse = login ? { response: 'ProvideCredentials', ...login } : { response: otherwise }
    page.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {}) // it was left meanwhile
  })
}
