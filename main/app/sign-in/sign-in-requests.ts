/*
 * Connects the page's sign-in calls to the app: sign-ins go to `signIn` with the worker's address,
 * which the page can also ask for, and sign-outs go to the onboarding gate.
 */
import type { OnboardingGate } from '../onboarding/onboarding-gate.ts'
import type { AnswerRequest } from '../page-calls.ts'
import type { SignIn } from './sign-in.ts'

type Dependencies = { signIn: SignIn; gate: OnboardingGate; workerBaseUrl: string }

export function answerSignInRequests(answer: AnswerRequest, { signIn, gate, workerBaseUrl }: Dependencies): void {
  answer('auth:notify-signed-in', (notice) => signIn.completeHostedSignIn(notice, workerBaseUrl))
  answer('auth:notify-signed-out', () => {
    gate.signOutToOnboarding('clerk sign-out')
    return { ok: true }
  })
  answer('auth:get-config', () => ({ workerBaseUrl }))
}
