/** Recognises by its words what stands between a model and its work: a dialog, a question of the system, a sign-in. */
import type { CuaObservation } from '../observation/observation.ts'

/**
 * Only the lists of windows and of clickable elements are cut short; the other texts are read
 * whole, as far as the observation holds them.
 */
const WINDOWS_READ = 6
const ELEMENTS_READ = 12
/** No "sheet" alone, which stands in every spreadsheet. */
const DIALOG_WORDS = ['dialog', 'modal', 'alert', 'confirmation', 'axsheet', 'popover']
/**
 * Entries here and in the other lists must be in lower case, since the text they are sought in is
 * lowered first.
 */
const FILE_PICKER_WORDS = [
  'choose file',
  'open file',
  'save as',
  'upload file',
  'file picker',
  'select a file',
  'show hidden files',
  'look in:',
  'file name:',
  'choose an image',
]
const DOWNLOAD_WORDS = [
  'download this file',
  'allow multiple downloads',
  'save file',
  'save to',
  'keep',
  'discard',
  'download prompt',
  'download complete',
  'download failed',
]
/**
 * Many of these are everyday words, so they count only together with a dialog or a title that
 * speaks of permission or access.
 */
const PERMISSION_WORDS = [
  'would like to',
  'allow',
  'permission',
  'accessibility',
  'screen recording',
  'camera',
  'microphone',
  'notifications',
  'location',
  'contacts',
  'photos',
]
const SIGN_IN_WORDS = [
  'sign in',
  'log in',
  'login',
  'continue with google',
  'continue with apple',
  'password',
  'email or phone',
  'verify your identity',
  'two-factor',
  '2fa',
  'authenticate',
  'authenticator',
  'one-time code',
  'otp',
]
/**
 * Sought in the address alone, where the sign-in words are sought in the whole text.
 */
const SIGN_IN_ADDRESSES = ['login', 'signin', 'auth', 'challenge', 'account/chooser', 'identifier', 'session']

export type BlockingSurfaces = {
  filePicker: boolean
  downloadPrompt: boolean
  permissionPrompt: boolean
  authWall: boolean
  dialog: boolean
}

/** Several may be there at once. */
export function findBlockingSurfaces(observation: CuaObservation): BlockingSurfaces {
  const { desktop, browser } = observation
  const text = readAll(observation)
  // Without the `m` flag, `^` below stands for the start of both titles together. If the window
  // has no title, `\s*` runs over the line break and the browser's title is tried instead. A
  // window called "Save As" counts as a file picker and as a download prompt.
  const titles = `${desktop.activeWindow?.title ?? ''}\n${browser?.title ?? ''}`.toLowerCase()
  const address = (browser?.url ?? '').toLowerCase()
  const says = (words: string[]) => words.some((word) => text.includes(word))
  const dialog = says(DIALOG_WORDS)
  return {
    filePicker: says(FILE_PICKER_WORDS) || /\bbrowse\b/.test(text) || /^\s*(?:open|save|choose|upload)\b/.test(titles),
    downloadPrompt: says(DOWNLOAD_WORDS) || /\b(?:download|save|keep|discard)\b/.test(titles),
    permissionPrompt: says(PERMISSION_WORDS) && (dialog || /permission|access/.test(titles)),
    authWall: says(SIGN_IN_WORDS) || SIGN_IN_ADDRESSES.some((word) => address.includes(word)),
    dialog,
  }
}

/**
 * The line breaks between the parts keep a phrase from matching across two of them: "choose"
 * ending one and "file" beginning the next is not "choose file".
 */
function readAll({ frontmostApp, desktop, browser }: CuaObservation): string {
  const { a11yAppName, activeWindow, visibleWindows, a11yText } = desktop
  return [
    frontmostApp,
    a11yAppName,
    activeWindow?.ownerName,
    activeWindow?.title,
    ...visibleWindows.slice(0, WINDOWS_READ).map(({ ownerName, title }) => `${ownerName} ${title}`),
    a11yText,
    browser?.url,
    browser?.title,
    browser?.textExcerpt,
    browser?.domExcerpt,
    ...(browser?.clickableElements ?? [])
      .slice(0, ELEMENTS_READ)
      .map((element) => `${element.tag} ${element.text} ${element.selector}`),
  ]
    .filter(Boolean)
    .join('\n')
    .toLowerCase()
}
