/**
 * The page's side of the wizard: how far the user has come and how the installs of the developer tools stand. The main
 * process owns both and tells of every change; the screens move the wizard only through these operations.
 */
import { create } from 'zustand'
import type {
  BootstrapEvent,
  BootstrapJobId,
  BootstrapJobs,
  BootstrapJobView,
  BootstrapSnapshot,
  OnboardingState,
  OnboardingStep,
} from '../../window-bridge/onboarding.ts'
import type { OnboardingBridge } from '../../window-bridge/onboarding-bridge.ts'
import { newOnboardingState } from '../../window-bridge/onboarding-defaults.ts'
import { errorTexts } from './texts.ts'

export type OnboardingController = {
  state: OnboardingState
  jobs: BootstrapJobs
  /** Until everything was read once. */
  loading: boolean
  /** What went wrong last, until the same thing succeeds. */
  error: string | null
  refresh(): Promise<void>
  completeStep(step: OnboardingStep): Promise<void>
  skipStep(step: OnboardingStep): Promise<void>
  /** Answers the job as it stands when its program has ended. */
  startJob(jobId: BootstrapJobId): Promise<BootstrapJobView>
  /** The main process then closes the wizard's window. */
  finish(): Promise<void>
  /** Follows the main process until the returned function is called. */
  follow(): () => void
}

export function createOnboardingController(bridge: OnboardingBridge['onboarding']) {
  let installsAreStarted = false

  return create<OnboardingController>((set, get) => {
    function adopt(received: OnboardingState, failure: string) {
      // The main process dates whatever it stores. Without a date it is what the bridge answers when a call has failed,
      // and would lead the user back to the sign-in.
      if (received.updatedAt === null) return set({ error: failure })
      set(({ state, error }) => ({ state: { ...state, ...received }, error: error === failure ? null : error }))
      void startInstalls()
    }

    async function startInstalls() {
      const { authRequired, currentStep } = get().state
      if (installsAreStarted || authRequired || currentStep === 'done') return
      installsAreStarted = true
      takeSnapshot(await bridge.startBootstrap())
    }

    function takeSnapshot({ jobs, updatedAt }: BootstrapSnapshot) {
      if (updatedAt !== null) set({ jobs })
    }

    const putJob = (job: BootstrapJobView) => set(({ jobs }) => ({ jobs: { ...jobs, [job.id]: job } }))

    function takeEvent({ snapshot, job }: BootstrapEvent) {
      if (snapshot) takeSnapshot(snapshot)
      else if (job) putJob(job)
    }

    return {
      state: newOnboardingState(),
      jobs: {},
      loading: true,
      error: null,

      async refresh() {
        await Promise.all([
          bridge.getState().then((state) => adopt(state, errorTexts.refresh)),
          bridge.getBootstrapSnapshot().then(takeSnapshot),
          bridge.getPermissionState().then((permissions) => set(({ state }) => ({ state: { ...state, permissions } }))),
          bridge.getExtensionStatus().then((extension) => set(({ state }) => ({ state: { ...state, extension } }))),
        ])
        set({ loading: false })
      },
      async completeStep(step) {
        adopt(await bridge.completeStep(step), errorTexts.completeStep)
      },
      async skipStep(step) {
        adopt(await bridge.skipStep(step), errorTexts.skipStep)
      },
      async startJob(jobId) {
        const { error: _, ...job } = get().jobs[jobId] ?? { id: jobId }
        putJob({ ...job, status: 'running' })
        const answer = await bridge.startJob(jobId)
        const ended = answer.ok ? answer.job : { ...job, status: 'failed' as const, error: answer.error }
        putJob(ended)
        return ended
      },
      async finish() {
        const answer = await bridge.finish()
        if (!answer.ok) set({ error: errorTexts.finish })
      },
      follow() {
        const stopState = bridge.onStateChanged((state) => adopt(state, errorTexts.refresh))
        const stopEvents = bridge.onBootstrapEvent(takeEvent)
        void get().refresh()
        return () => {
          stopState()
          stopEvents()
        }
      },
    }
  })
}
