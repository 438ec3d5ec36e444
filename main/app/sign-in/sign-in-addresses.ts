/**
 * The addresses that a sign-in passes through: pages of identity providers, the pop-up that shows them, and the callback
 * with which they lead back into the app, as a `tarvio:` address or through the loopback listener.
 */
import type { PopupOptions } from '../../../desktop/desktop-shell.ts'
import type { AuthCallbackParams, AuthCallbackPayload } from '../../../window-bridge/sign-in.ts'
import { CALLBACK_KEYS, LOOPBACK_CALLBACK_ADDRESS } from '../../../window-bridge/sign-in-callback.ts'
import { isLocalWorker } from '../../../window-bridge/worker-address.ts'

const CALLBACK_NAME = 'auth-callback'
const PRINTABLE_ASCII = /^[ -~]{1,1024}$/

/** Subdomains count as well. */
const SIGN_IN_HOSTS = [
  'accounts.google.com',
  'oauth2.googleapis.com',
  'googleapis.com',
  'youtube.com',
  'appleid.apple.com',
  'idmsa.apple.com',
  'apple.com',
  'login.microsoftonline.com',
  'login.live.com',
  'login.windows.net',
  'login.microsoft.com',
  'microsoftonline.com',
  'microsoft.com',
  'live.com',
  'github.com',
  'githubusercontent.com',
  'facebook.com',
  'm.facebook.com',
  'twitter.com',
  'x.com',
  'discord.com',
  'linkedin.com',
  'slack.com',
  'accounts.tarvio.com',
  'clerk.accounts.dev',
  'clerk.com',
  'accounts.dev',
]

export function parseAuthCallbackUrl(text: string): AuthCallbackPayload | null {
  const address = /^tarvio:\/\//i.test(text) ? URL.parse(text) : null
  if (!address) return null
  const name = address.hostname || address.pathname.replace(/^\/+/, '').split('/', 1)[0]!
  if (name.toLowerCase() !== CALLBACK_NAME) return null

  const params: AuthCallbackParams = {}
  for (const [key, parameter] of Object.entries(CALLBACK_KEYS)) {
    const value = address.searchParams.get(parameter)
    if (value && PRINTABLE_ASCII.test(value)) params[key as keyof AuthCallbackParams] = value
  }
  return { url: text, params }
}

/** Takes a whole address, or the path and query of a request to the loopback listener. */
export function parseLoopbackCallbackUrl(text: string): AuthCallbackPayload | null {
  const loopback = new URL(LOOPBACK_CALLBACK_ADDRESS)
  const address = URL.parse(text, loopback.href)
  if (address?.origin !== loopback.origin || address.pathname !== loopback.pathname) return null

  const callback = new URL(`tarvio://${CALLBACK_NAME}`)
  for (const parameter of Object.values(CALLBACK_KEYS)) {
    const value = address.searchParams.get(parameter)
    if (value) callback.searchParams.set(parameter, value)
  }
  return parseAuthCallbackUrl(callback.href)
}

export function isSignInProviderUrl(text: string): boolean {
  const address = URL.parse(text)
  if (address?.protocol !== 'https:') return false
  return SIGN_IN_HOSTS.some((host) => address.hostname === host || address.hostname.endsWith(`.${host}`))
}

/** The page of the local account service. Where no browser is installed, it opens in a window of the app. */
export function isLocalSignInPage(text: string): boolean {
  const address = URL.parse(text)
  return address !== null && isLocalWorker(address.origin) && address.pathname === '/desktop-auth.html'
}

export function isBlankPopupUrl(text: string): boolean {
  return /^about:blank($|[?#])/.test(text)
}

export function signInPopupWindowOptions(): PopupOptions {
  return {
    title: 'Sign in to Tarvio',
    background: '#fffdf8',
    width: 520,
    height: 720,
    minWidth: 420,
    minHeight: 560,
  }
}
