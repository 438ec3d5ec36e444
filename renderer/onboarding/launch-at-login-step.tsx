import { useEffect, useState } from 'react'
import { icons, Spinner } from '../kit/index.ts'
import { AutoLaunchToggle } from '../settings/auto-launch-toggle.tsx'
import { useLaunchAtLogin, useOnboardingController } from '../stores.ts'
import { NextButton } from './next-button.tsx'
import { StepHeadline } from './step-headline.tsx'
import { launchAtLoginTexts as texts, wizardTexts } from './texts.ts'
import './closing-steps.css'

const glyphs = {
  applying: <Spinner size={14} />,
  ready: <icons.check size={14} weight="bold" />,
  impossible: <icons.failed size={14} />,
}

/** Opening at login is the default; whoever does not want it turns it off here. */
export function LaunchAtLoginStep() {
  const completeStep = useOnboardingController((controller) => controller.completeStep)
  const isImpossible = useLaunchAtLogin((state) => state.isImpossible)
  const [defaultApplied, setDefaultApplied] = useState(false)
  useEffect(() => {
    useLaunchAtLogin
      .getState()
      .turnOn()
      .finally(() => setDefaultApplied(true))
  }, [])

  const state = !defaultApplied ? 'applying' : isImpossible ? 'impossible' : 'ready'
  return (
    <div className="closing-step">
      <div className="closing-step-badge">
        <icons.screen size={26} />
      </div>
      <small className="step-label">{texts.label}</small>
      <StepHeadline>{texts.headline}</StepHeadline>
      <p>{texts.text}</p>
      <div className="launch-setting">
        <AutoLaunchToggle />
        <div className="launch-setting-state" data-state={state} role="status">
          {glyphs[state]} {texts[state]}
        </div>
      </div>
      <NextButton onClick={() => completeStep('launch-at-login')}>{wizardTexts.continue}</NextButton>
    </div>
  )
}
