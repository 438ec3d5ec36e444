/** Appends a line to the app's log file; never fails. Main-process components each use a tag of their own. */
export type Log = (tag: string, message: string) => void
