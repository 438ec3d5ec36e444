/*
 * Builds what the service shows in the browser during a sign-in: a form made anew for each
 * request, and fixed pages for the other outcomes. The form carries the session id and key of the
 * pending sign-in in hidden fields, and the service compares both when it comes back.
 */
import { type BrowserPage, escapeHtml } from '../app/browser-page.ts'
import type { PendingSignIn } from './pending-sign-in.ts'

type Entered = { email?: string; name?: string; error?: string }

/**
 * After a refused entry the form repeats what was typed, so each inserted value is escaped; a
 * quote in the address would otherwise end its attribute.
 */
export function signInPage({ sessionId, formKey }: PendingSignIn, entered: Entered = {}): BrowserPage {
  const { email = '', name = '', error } = entered
  // The element `email-error` exists only with an error, hence the same condition. Any error is
  // shown as one of the address field.
  const invalid = error ? 'aria-invalid="true" aria-describedby="email-error"' : ''
  return {
    title: 'Sign in to Tarvio',
    content: `<h1>Sign in to Tarvio</h1>
<p>Your account stays on this computer and needs no password. Use the same address next time to find your work again.</p>
<form method="post" action="${SIGN_IN_PATH}">
<input type="hidden" name="session" value="${escapeHtml(sessionId)}">
<input type="hidden" name="key" value="${escapeHtml(formKey)}">
<label for="email">E-mail</label>
<input id="email" name="email" type="email" required autofocus autocomplete="email" maxlength="254" value="${escapeHtml(email)}" ${invalid}>
${error ? `<p class="error" id="email-error" role="alert">${escapeHtml(error)}</p>` : ''}
<label for="name">Name <span>(optional)</span></label>
<input id="name" name="name" autocomplete="name" maxlength="100" value="${escapeHtml(name)}">
<button>Continue</button>
</form>`,
  }
}

export const SIGN_IN_PATH = '/desktop-auth.html'

export const SIGNED_IN_PAGE: BrowserPage = {
  title: 'Signed in to Tarvio',
  content: '<h1>You’re signed in</h1><p>You can return to Tarvio. You can close this page.</p>',
}

/**
 * Answers a session that is unknown or given up, with 404, and also a wrong form key, with 403.
 */
export const EXPIRED_PAGE: BrowserPage = {
  title: 'Sign-in page expired',
  content:
    '<h1>This page has expired</h1><p>Tarvio is no longer waiting for it. Go back to Tarvio and click <strong>Continue</strong> to open a new one.</p>',
}

export const SLACK_PAGE: BrowserPage = {
  title: 'Connect Slack to Tarvio',
  content:
    '<h1>Slack needs its own tokens here</h1><p>Connecting Slack with one click needs the hosted service, which this copy of Tarvio doesn’t use.</p><p>Go back to Tarvio and enter the tokens of your own Slack app instead.</p>',
}
