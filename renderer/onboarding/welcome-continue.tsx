import { useContext, useEffect, useState } from 'react'
import { Button, Spinner } from '../kit/index.ts'
import { createDesktopSignIn } from '../sign-in/desktop-sign-in.ts'
import type { HostedSignInStore } from '../sign-in/hosted-sign-in.ts'
import { HostedSignInContext } from '../sign-in/hosted-sign-in-context.ts'
import { signInTexts as texts } from '../sign-in/sign-in-texts.ts'
import { useOnboardingController } from '../stores.ts'
import { NextButton } from './next-button.tsx'
import './welcome-continue.css'

/** The kit is given this long; the browser's sign-in may do without it. */
const KIT_LOADING_MS = 5_000

/** The way on from the welcome: through the sign-in, or past it when somebody is signed in. */
export function WelcomeContinue() {
  const hostedSignIn = useContext(HostedSignInContext)
  const isSignedIn = useOnboardingController((controller) => !controller.state.authRequired)
  if (isSignedIn) return <SignedInWelcomeContinue />
  if (hostedSignIn) return <SignedOutWelcomeContinue useHostedSignIn={hostedSignIn} />
  return (
    <div className="welcome-continue">
      <Button kind="onboarding" disabled>
        {texts.unavailable}
      </Button>
      <p>{texts.unavailableNote}</p>
    </div>
  )
}

function SignedInWelcomeContinue() {
  const { state, error, finish, completeStep } = useOnboardingController()
  const isSetUp = state.deviceSetupCompleted
  return (
    <div className="welcome-continue">
      <NextButton onClick={() => (isSetUp ? finish() : completeStep('welcome'))}>
        {isSetUp ? texts.openTarvio : texts.continue}
      </NextButton>
      {error && <p role="alert">{error}</p>}
    </div>
  )
}

function SignedOutWelcomeContinue({ useHostedSignIn }: { useHostedSignIn: HostedSignInStore }) {
  const { clerk, isLoaded } = useHostedSignIn()
  const [isLate, setIsLate] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsLate(true), KIT_LOADING_MS)
    return () => clearTimeout(timer)
  }, [])

  const [useDesktopSignIn] = useState(() => {
    const onSignInSaved = useOnboardingController.getState().refresh
    return createDesktopSignIn({ tarvio, clerk, fetch: fetch.bind(globalThis), onSignInSaved })
  })
  const { stage, error, start, cancel } = useDesktopSignIn()
  useEffect(() => cancel, [cancel])

  const isLoading = !isLoaded && !isLate
  const isBusy = stage !== 'idle'
  return (
    <div className="welcome-continue">
      {isLoading || isBusy ? (
        <Button kind="onboarding" disabled>
          <Spinner size={16} /> {isBusy ? texts[stage] : texts.loading}
        </Button>
      ) : (
        <NextButton onClick={start}>{texts.continue}</NextButton>
      )}
      {isBusy && (
        <Button kind="text" onClick={cancel}>
          {texts.tryAgain}
        </Button>
      )}
      {error && <p role="alert">{error}</p>}
    </div>
  )
}
