import { type ReactNode, useEffect } from 'react'
import type { OnboardingStep } from '../../window-bridge/onboarding.ts'
import { Note, PageRoot, Spinner } from '../kit/index.ts'
import { useOnboardingController } from '../stores.ts'
import { BrowserExtensionStep } from './browser-extension-step.tsx'
import { CliAuthStep } from './cli-auth-step.tsx'
import { DependenciesStep } from './dependencies-step.tsx'
import { DoneStep } from './done-step.tsx'
import { LaunchAtLoginStep } from './launch-at-login-step.tsx'
import { PermissionsStep } from './permissions-step.tsx'
import { StepShell } from './step-shell.tsx'
import { wizardTexts } from './texts.ts'
import { WelcomeStep } from './welcome-step.tsx'
import './onboarding-root.css'

/** All that the window of the wizard shows. */
export function OnboardingRoot() {
  const { loading, follow } = useOnboardingController()
  useEffect(follow, [follow])
  return (
    <PageRoot>
      {loading && (
        <div className="onboarding-loading" role="status">
          <Spinner size={12} /> {wizardTexts.loading}
        </div>
      )}
      <OnboardingWizard />
    </PageRoot>
  )
}

const screens: Record<Exclude<OnboardingStep, 'welcome'>, () => ReactNode> = {
  permissions: PermissionsStep,
  'browser-extension': BrowserExtensionStep,
  dependencies: DependenciesStep,
  'cli-auth': CliAuthStep,
  'launch-at-login': LaunchAtLoginStep,
  done: DoneStep,
}

function OnboardingWizard() {
  const { state, error } = useOnboardingController()
  // Nothing can be set up for somebody who has yet to sign in.
  if (state.authRequired || state.currentStep === 'welcome') return <WelcomeStep />
  const Screen = screens[state.currentStep]
  return (
    <StepShell key={state.currentStep}>
      {error && <Note tone="warn">{error}</Note>}
      <Screen />
    </StepShell>
  )
}
