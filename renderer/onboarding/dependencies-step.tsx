import { icons } from '../kit/index.ts'
import { useOnboardingController } from '../stores.ts'
import { isActiveBootstrapStatus, isCompleteBootstrapStatus, requiredBootstrapJobs } from './bootstrap-jobs.ts'
import { BootstrapQueue } from './bootstrap-queue.tsx'
import { NextButton } from './next-button.tsx'
import { StepHeadline } from './step-headline.tsx'
import { dependenciesTexts as texts, wizardTexts } from './texts.ts'
import './dependencies-step.css'

/** The installs go on in the main process, also when the user has left this step. */
export function DependenciesStep() {
  const controller = useOnboardingController()
  const jobs = requiredBootstrapJobs(controller.jobs)
  const finished = jobs.filter(({ status }) => isCompleteBootstrapStatus(status)).length
  const isReady = finished === jobs.length
  const has = (wanted: string) => jobs.some(({ status }) => status === wanted)
  const { headline, text } = isReady
    ? texts.ready
    : has('failed')
      ? texts.failed
      : has('waiting-for-user')
        ? texts.terminal
        : texts.running

  return (
    <div className="dependencies">
      <header>
        <div role="status">
          <small className="step-label">{texts.label}</small>
          <StepHeadline>{headline}</StepHeadline>
          <p>{text}</p>
        </div>
        <div className="dependencies-count" data-ready={isReady}>
          <icons.check size={16} weight="bold" />
          {finished}/{jobs.length}
        </div>
      </header>
      <BootstrapQueue jobs={jobs} onStartJob={controller.startJob} />
      <NextButton onClick={() => controller.completeStep('dependencies')}>{wizardTexts.continue}</NextButton>
      <p className="dependencies-hint">
        {jobs.some(({ status }) => isActiveBootstrapStatus(status)) && texts.whileRunning}
      </p>
    </div>
  )
}
