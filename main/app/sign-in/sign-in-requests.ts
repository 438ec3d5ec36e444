import { getWorkerBaseUrl } from '../../worker-address.ts'
import type { OnboardingGate } from '../onboarding/onboarding-gate.ts'
import type { AnswerRequest } from '../page-calls.ts'
import type { SignIn } from './sign-in.ts'

export function answerSignInRequests(answer: AnswerRequest, signIn: SignIn, gate: OnboardingGate) {
  answer('auth:notify-signed-in', (notice) => signIn.completeHostedSignIn(notice))
  answer('auth:notify-signed-out', () => {
    gate.signOutToOnboarding('clerk sign-out')
    return { ok: true }
  })
  answer('auth:get-config', () => ({ workerBaseUrl: getWorkerBaseUrl() }))
}
