/** The channels between the preload script and the main process; the app's own channel names travel inside. */
export const REQUEST_CHANNEL = 'page-request'
export const MESSAGE_CHANNEL = 'page-message'
export const PUSH_CHANNEL = 'page-push'
/** Only the preload script reaches it: the path of a file that the user gave to the page. */
export const FILE_CHANNEL = 'page-file'
