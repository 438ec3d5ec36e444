/** The addresses of the app's own page that a sign-in or a sign-out leads to. One page serves every window. */

const AUTH_REQUIRED = 'authRequired'

export function isOnboardingWindow(search: string): boolean {
  return new URLSearchParams(search).get('window') === 'onboarding'
}

export function afterSignInAddress(search: string): string {
  return isOnboardingWindow(search) ? '/?window=onboarding' : '/'
}

export function afterSignOutAddress(search: string): string {
  return isOnboardingWindow(search) ? `/?window=onboarding&${AUTH_REQUIRED}=true` : `/?${AUTH_REQUIRED}=true`
}

/** As the hosted service wants to be told where it leads after a sign-in or a sign-up. */
export function signInReturnAddresses(address: string) {
  return {
    signInForceRedirectUrl: address,
    signInFallbackRedirectUrl: address,
    signUpForceRedirectUrl: address,
    signUpFallbackRedirectUrl: address,
  }
}

/** Whether a sign-out led here. The next load of the page must not find the mark again. */
export function takeSignOutMark({ location, history }: PageAddress): boolean {
  const address = new URL(location.href)
  if (address.searchParams.get(AUTH_REQUIRED) !== 'true') return false
  address.searchParams.delete(AUTH_REQUIRED)
  history.replaceState(history.state, '', address)
  return true
}

export type PageAddress = {
  location: Pick<Location, 'href' | 'search' | 'reload'>
  history: Pick<History, 'state' | 'replaceState'>
}
