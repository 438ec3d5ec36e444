/** What the sign-in of the wizard says. */
export const signInTexts = {
  unavailable: 'Sign-in unavailable',
  unavailableNote: 'Tarvio could not load sign-in. Check your connection and reopen Tarvio.',
  loading: 'Loading sign-in...',
  opening: 'Opening browser...',
  waiting: 'Waiting for sign-in...',
  finishing: 'Finishing sign-in...',
  tryAgain: 'Try again',
  signedIn: 'You are signed in. A few steps are left.',
  continue: 'Continue',
  openTarvio: 'Open Tarvio',
}

const notReceived = 'Tarvio did not receive the browser sign-in. Click Continue to try again.'
const notFinished =
  'Tarvio received the browser sign-in, but Clerk did not finish the app session. Click Continue to try again.'
const notSaved =
  'Tarvio signed in through the browser, but could not save the app session. Click Continue to try again.'
const unknownFailure = 'Sign-in did not finish. Click Continue to try again.'

const explanations = new Map([
  ['desktop_auth_cancelled', ''], // by the user, in the browser
  ['desktop_auth_failed', unknownFailure],
  ['desktop_auth_timeout', notReceived],
  ['Failed to fetch', notReceived], // so the browser calls a lost connection
  ['desktop_auth_ticket_timeout', notFinished],
  ['desktop_auth_set_active_timeout', notFinished],
  ['desktop_auth_existing_session_unavailable', notFinished],
  ['desktop_auth_existing_session_mismatch', notFinished],
  ['desktop_auth_session_token_timeout', notSaved],
  ['desktop_auth_notify_failed', notSaved],
  [
    'desktop_auth_incomplete',
    'The browser returned a sign-in, but Clerk did not create an app session. Click Continue to try again.',
  ],
  ['clerk_sign_in_not_ready', 'Tarvio sign-in is still loading. Wait a moment, then click Continue again.'],
  ['open_external_timeout', 'Tarvio could not confirm the browser opened. Click Continue to try again.'],
])

/**
 * Some codes are followed by a colon and the cause. The user reads it where it lies on this computer, such as a full disk;
 * otherwise only the console tells it. Failures without a code have words of their own.
 */
export function explainDesktopSignInError(message: string): string {
  const [code, ...cause] = message.split(':')
  const explanation = explanations.get(code!)
  if (code === 'desktop_auth_notify_failed') return `${explanation} (${cause.join(':')})`
  return explanation ?? (message || unknownFailure)
}
