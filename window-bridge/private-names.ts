/** Host names that only the user's own network knows. */
export const PRIVATE_NAMES = /^[^.]+$|\.(local|localhost|internal|intranet|lan|home|home\.arpa|corp|private|test)$/
