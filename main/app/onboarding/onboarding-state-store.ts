import { join } from 'node:path'
import type { BootstrapJobView, OnboardingState, OnboardingStep } from '../../../window-bridge/onboarding.ts'
import { isBootstrapJobId } from '../../../window-bridge/onboarding-checks.ts'
import { newOnboardingState } from '../../../window-bridge/onboarding-defaults.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { coerceOnboardingState, completeStep, skipStep } from './onboarding-state.ts'

type Dependencies = { deviceFolder: () => string; now: () => number; log: (message: string) => void }
type Next = { nextStep?: OnboardingStep }

/**
 * How far this device has come in the wizard; one file for all its accounts. Every change is on the disk when the method
 * returns, and throws when it could not be written.
 */
export class OnboardingStateStore {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  getStatePath(): string {
    return join(this.#dependencies.deviceFolder(), 'onboarding-state.json')
  }

  /** A damaged file counts as a first start; the next change replaces it. */
  read(): OnboardingState {
    const file = readJsonFile(this.getStatePath())
    if (!file.ok && file.reason === 'unreadable') {
      this.#dependencies.log(`the stored state is unreadable, the wizard starts over: ${file.error}`)
    }
    return coerceOnboardingState(file.ok ? file.value : null)
  }

  write(state: OnboardingState): OnboardingState {
    const written = coerceOnboardingState({ ...state, updatedAt: this.#dependencies.now() })
    writeFileAtomically(this.getStatePath(), `${JSON.stringify(written, null, 2)}\n`)
    return written
  }

  update(change: (state: OnboardingState) => OnboardingState): OnboardingState {
    return this.write(change(this.read()))
  }

  completeStep(step: OnboardingStep, { nextStep }: Next = {}): OnboardingState {
    return this.update((state) => completeStep(state, step, nextStep))
  }

  skipStep(step: OnboardingStep, { nextStep }: Next = {}): OnboardingState {
    return this.update((state) => skipStep(state, step, nextStep))
  }

  markSignedIn(): OnboardingState {
    return this.update((state) => ({ ...state, authRequired: false }))
  }

  finish(): OnboardingState {
    return this.update((state) => completeStep({ ...state, authRequired: false }, 'done'))
  }

  logoutToOnboarding(): OnboardingState {
    return this.write(newOnboardingState())
  }

  updateBootstrapJob(jobId: string, patch: Partial<BootstrapJobView>): OnboardingState {
    const id = jobId.trim()
    if (!id) throw new Error('bootstrap job id is required')
    if (!isBootstrapJobId(id)) throw new Error(`Unknown onboarding bootstrap job: ${id}`)
    return this.update((state) => {
      const stored = state.bootstrapJobs[id] ?? { id, status: 'idle' }
      const job = { ...stored, updatedAt: this.#dependencies.now(), ...patch, id }
      return { ...state, bootstrapJobs: { ...state.bootstrapJobs, [id]: job } }
    })
  }
}
