/** The three channels between the preload script and the main process; the app's own channel names travel inside. */
export const REQUEST_CHANNEL = 'page-request'
export const MESSAGE_CHANNEL = 'page-message'
export const PUSH_CHANNEL = 'page-push'
