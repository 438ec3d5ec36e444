/** All that the wizard says, one table for each screen. The sign-in has a table of its own beside it. */
import type { PermissionKind } from '../../window-bridge/onboarding.ts'
import { IS_MAC } from '../is-mac.ts'

/**
 * Must stand above the tables: their template texts are put together once, when the module loads,
 * and would fail on a constant that is not yet set. A title thus ends in "control your Mac" or
 * "control your computer" for as long as the app runs.
 */
const COMPUTER = IS_MAC ? 'Mac' : 'computer'

/**
 * The keys refresh, completeStep and finish are also the names of functions that the screens take
 * from the onboarding controller, so a rename there should be followed here.
 */
export const errorTexts = {
  refresh: 'Onboarding state is unavailable',
  completeStep: 'Could not save onboarding step',
  skipStep: 'Could not skip onboarding step',
  finish: 'Could not finish onboarding',
}

export const wizardTexts = {
  loading: 'Loading setup state',
  continue: 'Continue',
  openTarvio: 'Open Tarvio',
}

/**
 * The text in maker is half a phrase. The welcome screen puts the wordmark picture right after it,
 * and that picture's alt text completes the phrase for a screen reader.
 */
export const welcomeTexts = {
  headline: 'Welcome to Tarvio.',
  line: 'AI for productive people.',
  maker: 'by',
  terms: 'By signing up, you agree to our Terms of Service and Privacy Policy.',
  tagline: 'An AI team, right on your desktop.',
}

/** What pictures show, for those who listen. */
export const pictureTexts = {
  laptop: IS_MAC ? 'Tarvio running on a Mac' : 'Tarvio running on a laptop',
}

/**
 * The text for other computers is true only while nextRequiredPermission returns null there, which
 * takes required set to false, or state set to granted, for each of the first three permissions.
 * Without a permission state it returns accessibility, and the text would contradict it.
 */
export const permissionsTexts = {
  headline: 'Let’s get you set up.',
  text: IS_MAC
    ? 'Tarvio needs these permissions before it can start working on your Mac. Click each item and approve it in macOS before continuing.'
    : 'This computer asks for no permissions, so there is nothing to approve. Everything is ready.',
  openSettings: 'Open System Settings',
  enableSecureStorage: 'Enable Secure Storage',
  granted: 'Granted',
}

/**
 * Keyed by the kind with its hyphen, such as screen-recording, and not by the state's field
 * screenRecording, so the kind of a PermissionRow finds its entry directly. The Record type makes
 * the compiler ask for an entry when a kind is added. The order here decides nothing: the rows
 * follow FIELDS in permissions.ts.
 */
export const PERMISSION_DISPLAY: Record<PermissionKind, { title: string; detail: string }> = {
  accessibility: {
    title: `Allow Tarvio to control your ${COMPUTER}`,
    detail: 'Lets Tarvio type, click, and drive other apps so it can do work for you.',
  },
  'screen-recording': {
    title: 'Allow Tarvio to see your screen',
    detail: 'Tarvio reads what’s on screen so it can answer questions and act on what you’re looking at.',
  },
  automation: {
    title: 'Allow Tarvio to automate other apps',
    detail: `Lets Tarvio trigger trusted ${IS_MAC ? 'AppleScript actions' : 'actions'} for deeper app control.`,
  },
  'secure-storage': {
    title: 'Allow Tarvio to use Secure Storage',
    detail: 'Legacy setup status for local credentials.',
  },
}

/**
 * The pending approval is spoken of in notConnected, noteTitle, note and skipLabel, so these have
 * to change together once the extension can be had. The two states share the fields title and
 * text, so that a screen can pick one and draw it without asking again which it was.
 */
export const browserExtensionTexts = {
  headline: 'Hook up your browser.',
  text: 'Share your open tabs so Tarvio can see what you’re working on. It can also fill in forms and run things in Chrome on your behalf.',
  connected: {
    title: 'Tarvio extension installed',
    text: 'You’re all set — Tarvio can now see your tabs and control Chrome for you.',
  },
  notConnected: {
    title: 'Chrome is reviewing the Tarvio extension',
    text: 'You can keep setting up Tarvio now and connect browser control after the Chrome Web Store listing is approved.',
  },
  noteTitle: 'Browser is being verified by Chrome.',
  note: 'During beta, you can continue without the browser bridge. We’ll add the Chrome Web Store link here as soon as it’s approved.',
  skip: 'Continue without browser for now',
  skipLabel: 'Continue without browser bridge while Chrome verifies the extension',
  reconnect: 'Already installed? Try reconnecting.',
}

/**
 * Four states of the same shape, a headline and a text, to be swapped as the setup goes on. The
 * terminal one names Homebrew and macOS outright and suits only a Mac.
 */
export const dependenciesTexts = {
  label: 'Downloads',
  ready: {
    headline: 'Tool setup is complete.',
    text: 'Everything Tarvio needs is installed. Next, connect whichever AI account you want to use first.',
  },
  failed: {
    headline: 'Setup needs attention.',
    text: 'One installer did not finish. Restart it below, then Tarvio will keep going.',
  },
  terminal: {
    headline: 'Finish the setup step in Terminal.',
    text: 'Homebrew may need your Mac password, so macOS keeps that part visible and under your control.',
  },
  running: {
    headline: 'Preparing your AI tools.',
    text: 'Tarvio is installing the command line tools in the background. You can keep moving while the rest finishes.',
  },
  whileRunning: 'Connect whichever account finishes first. The others will keep setting up in the background.',
}

/**
 * Three states share the word "Queued": to the user, a canceled task looks like one that has not
 * begun. Unlike PERMISSION_DISPLAY, this table is not tied to a type here, so a new state is not
 * missed by the compiler at this place.
 */
export const bootstrapQueueTexts = {
  label: 'Bootstrap queue',
  headline: `Setup is already checking your ${COMPUTER}.`,
  noDetail: 'Waiting for detector',
  start: 'Start',
  progress: 'progress',
  status: {
    idle: 'Queued',
    queued: 'Queued',
    canceled: 'Queued',
    running: 'Running',
    'waiting-for-user': 'Terminal',
    succeeded: 'Done',
    skipped: 'Skipped',
    failed: 'Needs attention',
  },
}

/**
 * The background status ends in a dash and a space because it reads whole only with something put
 * after it; trimmed, the two would run together. The status texts tell how an account stands and
 * the button texts what a click does, so "installing" is in both tables with different words.
 */
export const cliAuthTexts = {
  headline: 'Connect your AI accounts.',
  text: 'Tarvio runs on your own subscription with each provider. You only pay your existing plan — never extra tokens to us.',
  connectOne: 'Connect at least one account to continue.',
  useKey: 'I have none of these. Continue with an API key.',
  noneInstalled: 'None of these is installed yet. The chat shows you how to add a model with an API key.',
  stillSettingUp: 'Tarvio is still setting this up. Try again in a moment.',
  notCompleted: 'Authentication was not completed',
  failed: 'Authentication failed',
  status: {
    installing: 'Installing command line tools...',
    signingIn: 'Opening sign-in...',
    connected: 'Connected',
    terminal: 'Waiting for Terminal setup',
    queued: 'Queued for setup',
    background: 'Installing in the background - ',
    needsAttention: 'Setup needs attention',
    finishing: 'Setup is still finishing',
    notConnected: 'Not connected yet',
  },
  button: { installing: 'Installing', reconnect: 'Reconnect', setUp: 'Set up', logIn: 'Log in' },
}

/**
 * Here, applying, ready and impossible are the words for a setting under way, one that is done and
 * a system that has no such setting.
 */
export const launchAtLoginTexts = {
  label: 'Startup',
  headline: 'Keep Tarvio awake.',
  text: `Tarvio can start quietly with your ${COMPUTER} so agents, browser work, and notifications are ready when you need them.`,
  applying: 'Applying the recommended startup setting...',
  ready: 'Ready. You can change this later in Settings.',
  impossible: 'Not possible on this system',
}

export const doneTexts = {
  label: 'Ready',
  headline: "You're good to go.",
}
