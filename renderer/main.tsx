/** One page serves every window of the app. Its address says which one this is. */
import { createRoot } from 'react-dom/client'
import { RECENT_DIRS_KEY } from './chat/composer/recent-dirs.ts'
import { isOnboardingWindow } from './sign-in/page-addresses.ts'
import { useThemeStore } from './state/theme.ts' // before anything is drawn, so that a light page never flashes dark

const root = createRoot(document.getElementById('root')!)

if (import.meta.env.DEV && new URLSearchParams(location.search).get('window') === 'kit-gallery') {
  const { KitGallery } = await import('./kit/gallery.tsx')
  root.render(<KitGallery />)
} else {
  const RootComponent = await loadRootComponent()
  root.render(<RootComponent />)
  const { followSignIn } = await import('./stores.ts')
  await followSignIn()
}

async function loadRootComponent() {
  if (isOnboardingWindow(location.search)) {
    localStorage.removeItem(RECENT_DIRS_KEY) // every way out of an account leads here, and the next user may be another
    useThemeStore.getState().setIsDark(false) // the wizard is light, whatever theme was chosen for the app
    return (await import('./onboarding/onboarding-root.tsx')).OnboardingRoot
  }
  const [{ App }, { startOverlay }] = await Promise.all([import('./shell/app.tsx'), import('./stores.ts')])
  startOverlay()
  return App
}
