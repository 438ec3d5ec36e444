/** One page serves every window of the app. Its address says which one this is. */
import { createRoot } from 'react-dom/client'
import './state/theme.ts' // before anything is drawn, so that a light page never flashes dark
import { HostedSignInContext } from './sign-in/hosted-sign-in-context.ts'
import { isOnboardingWindow } from './sign-in/page-addresses.ts'
import { loadSignInKey } from './sign-in/sign-in-key.ts'

const root = createRoot(document.getElementById('root')!)

if (import.meta.env.DEV && new URLSearchParams(location.search).get('window') === 'kit-gallery') {
  const { KitGallery } = await import('./kit/gallery.tsx')
  root.render(<KitGallery />)
} else {
  await render()
}

/** Nothing is shown until it is known whether users can sign in, so that the page never changes under their hands. */
async function render() {
  const [RootComponent, signInKey] = await Promise.all([
    loadRootComponent(),
    loadSignInKey({ auth: tarvio.auth, fetch: fetch.bind(globalThis) }),
  ])
  if (!signInKey) {
    console.warn('[tarvio:auth] Clerk publishable key missing — sign-in disabled')
    return root.render(<RootComponent />)
  }
  const { startHostedSignIn } = await import('./sign-in/hosted-sign-in.ts')
  const { ClerkSessionBridge } = await import('./sign-in/clerk-session-bridge.ts')
  const hostedSignIn = startHostedSignIn(signInKey, location)
  new ClerkSessionBridge({ hostedSignIn, tarvio, page: window }).start()
  root.render(
    <HostedSignInContext value={hostedSignIn}>
      <RootComponent />
    </HostedSignInContext>,
  )
}

async function loadRootComponent() {
  if (isOnboardingWindow(location.search)) return (await import('./onboarding/onboarding-root.tsx')).OnboardingRoot
  return (await import('./shell/app.tsx')).App
}
