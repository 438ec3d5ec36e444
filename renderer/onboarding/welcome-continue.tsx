/*
 * Offers the one button that leads on from the welcome, chosen by two stores: the onboarding state
 * says whether a sign-in is needed, and the hosted sign-in says whether one can be had. The
 * sign-in gets the controller's refresh as its callback. Once the state no longer asks for a
 * sign-in, the signed-in button takes the place of the other, whose cleanup cancels what is left
 * of the attempt.
 */
import type { Clerk } from '@clerk/clerk-js/no-rhc'
import { useEffect, useState } from 'react'
import { Button, Spinner } from '../kit/index.ts'
import { createDesktopSignIn } from '../sign-in/desktop-sign-in.ts'
import { signInTexts as texts } from '../sign-in/sign-in-texts.ts'
import { useHostedSignIn, useOnboardingController } from '../stores.ts'
import { NextButton } from './next-button.tsx'
import './welcome-continue.css'

/** The kit is given this long; the browser's sign-in may do without it. */
const KIT_LOADING_MS = 5_000

/** The way on from the welcome: through the sign-in, or past it when somebody is signed in. */
export function WelcomeContinue() {
  // Undefined means that clerk is still loading; any other empty value means that there will be
  // none, and the button stays disabled with a note. Whoever is signed in passes without it, so
  // that is asked first.
  const { clerk } = useHostedSignIn()
  const isSignedIn = useOnboardingController((controller) => !controller.state.authRequired)
  return (
    <div className="welcome-continue" aria-live="polite">
      {isSignedIn ? (
        <SignedInWelcomeContinue />
      ) : clerk ? (
        <SignedOutWelcomeContinue clerk={clerk} />
      ) : clerk === undefined ? (
        <BusyButton>{texts.loading}</BusyButton>
      ) : (
        <>
          <Button kind="onboarding" disabled>
            {texts.unavailable}
          </Button>
          <p>{texts.unavailableNote}</p>
        </>
      )}
    </div>
  )
}

function SignedInWelcomeContinue() {
  // A device that was set up before, as after a sign-out, has no steps left and goes straight to
  // finish. Otherwise only the welcome step is completed.
  const { state, error, finish, completeStep } = useOnboardingController()
  const isSetUp = state.deviceSetupCompleted
  return (
    <>
      <NextButton onClick={() => (isSetUp ? finish() : completeStep('welcome'))}>
        {isSetUp ? texts.openTarvio : texts.continue}
      </NextButton>
      {error ? <p role="alert">{error}</p> : !isSetUp && <p>{texts.signedIn}</p>}
    </>
  )
}

function SignedOutWelcomeContinue({ clerk }: { clerk: Clerk }) {
  const isReady = useHostedSignIn((hostedSignIn) => hostedSignIn.isReady)
  const [isLate, setIsLate] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsLate(true), KIT_LOADING_MS)
    return () => clearTimeout(timer)
  }, [])

  // Made once, in the state's initializer: a new hook on each render would lose the stage of a
  // running sign-in. The clerk of the first render is therefore kept.
  const [useDesktopSignIn] = useState(() => {
    const onSignInSaved = useOnboardingController.getState().refresh
    const openInApp = (address: string) => open(address)
    // A browser's fetch throws when it is called as a method of another object, hence the bind.
    return createDesktopSignIn({ tarvio, clerk, fetch: fetch.bind(globalThis), openInApp, onSignInSaved })
  })
  const { stage, error, start, cancel } = useDesktopSignIn()
  // Leaving the screen ends a sign-in that is still under way.
  useEffect(() => cancel, [cancel])

  // Every stage but idle needs a text under its own name in the sign-in texts. Cancel leads back
  // to the button.
  if (stage !== 'idle') {
    return (
      <>
        <BusyButton>{texts[stage]}</BusyButton>
        <Button kind="text" onClick={cancel}>
          {texts.tryAgain}
        </Button>
      </>
    )
  }
  // Waits for the kit, but for five seconds at most; after that the button comes whether it is
  // ready or not.
  if (!isReady && !isLate) return <BusyButton>{texts.loading}</BusyButton>
  return (
    <>
      <NextButton onClick={start}>{texts.continue}</NextButton>
      {error && <p role="alert">{error}</p>}
    </>
  )
}

function BusyButton({ children }: { children: string }) {
  return (
    <Button kind="onboarding" disabled>
      <Spinner size={16} /> {children}
    </Button>
  )
}
