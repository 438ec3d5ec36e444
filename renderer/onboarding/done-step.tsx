import { useOnboardingController } from '../stores.ts'
import { NextButton } from './next-button.tsx'
import logo from './pictures/tarvio-logo-large.png'
import { StepHeadline } from './step-headline.tsx'
import { doneTexts as texts, wizardTexts } from './texts.ts'
import './closing-steps.css'

export function DoneStep() {
  const finish = useOnboardingController((controller) => controller.finish)
  return (
    <div className="closing-step">
      <img src={logo} alt="Tarvio" draggable={false} />
      <small className="step-label">{texts.label}</small>
      <StepHeadline>{texts.headline}</StepHeadline>
      <NextButton onClick={finish}>{wizardTexts.openTarvio}</NextButton>
    </div>
  )
}
