/** The services that know who is signed in, and the ways to sign in. */
import { homedir } from 'node:os'
import type { QueueProfileSwitch } from '../app/accounts/account-profile.ts'
import { AccountRecord } from '../app/accounts/tarvio-account.ts'
import type { Frame } from '../app/frame.ts'
import type { OnboardingGate } from '../app/onboarding/onboarding-gate.ts'
import { GeminiCliSignIn } from '../app/sign-in/google/gemini-cli-sign-in.ts'
import { TarvioGoogleSignIn } from '../app/sign-in/google/tarvio-google-sign-in.ts'
import { MachineToken } from '../app/sign-in/machine-token.ts'
import { SignIn } from '../app/sign-in/sign-in.ts'

type Dependencies = {
  frame: Frame
  queueProfileSwitch: QueueProfileSwitch
  /** A function, because the gate needs some of these services. */
  gate: () => OnboardingGate
  showWizard: () => void
}

export function createAccountServices({ frame, queueProfileSwitch, gate, showWizard }: Dependencies) {
  const { accounts, logMain } = frame
  const { secrets, fetch } = frame.shell.system
  const common = { homeFolder: homedir(), environment: process.env, fetch, now: Date.now, logMain }

  const accountRecord = new AccountRecord({
    locateFile: () => accounts.getAccountUserDataPath('account.json'),
    now: Date.now,
    log: logMain,
  })
  const machineToken = new MachineToken({ accounts, secrets, log: logMain })
  const signIn = new SignIn({
    ...common,
    now: () => performance.now(), // or a clock that is set back would lock the user out for as long
    accounts,
    queueProfileSwitch,
    accountRecord,
    machineToken,
    gate,
    showWizard,
  })
  const googleSignIn = new TarvioGoogleSignIn({
    ...common,
    openAccount: (userId, profile) => signIn.openAccount(userId, profile, 'google sign-in'),
  })
  const geminiCliSignIn = new GeminiCliSignIn(common)
  return { accountRecord, machineToken, signIn, googleSignIn, geminiCliSignIn }
}
