/*
 * Connects the page's three account requests to the account record, the Google sign-in and the
 * onboarding gate. It keeps no state: the account and the configuration are read anew for each
 * request.
 */
import type { OnboardingGate } from '../onboarding/onboarding-gate.ts'
import type { AnswerRequest } from '../page-calls.ts'
import type { TarvioGoogleSignIn } from '../sign-in/google/tarvio-google-sign-in.ts'
import type { AccountRecord } from './tarvio-account.ts'

type Dependencies = {
  accountRecord: AccountRecord
  googleSignIn: TarvioGoogleSignIn
  gate: OnboardingGate
  openExternal: (url: string) => Promise<void>
}

export function answerAccountRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { accountRecord, googleSignIn, gate, openExternal } = dependencies
  answer('tarvio:account-get', () => ({
    account: accountRecord.readTarvioAccount(),
    signInConfigured: googleSignIn.isGoogleSignInConfigured(),
  }))
  answer('tarvio:account-sign-in', () => googleSignIn.signInToTarvioWithGoogle({ openExternal }))
  answer('tarvio:account-sign-out', () => {
    // When this throws, success is not reported; what it returns is not passed on.
    gate.signOutToOnboarding('account sign-out')
    return { success: true }
  })
}
