/** The reason where no updater runs, as in a copy that the user keeps up to date by other means. */
export const NO_UPDATER = 'This installation does not update itself.'

export type UpdateRequests = {
  'update:check-now': () => { ok: true; version: string } | { ok: false; reason: string }
  'update:install-now': () => { ok: true } | { ok: false; reason: string }
  'update:get-current-version': () => string
  'update:get-auto-enabled': () => boolean
  'update:set-auto-enabled': (enabled: boolean) => { ok: boolean; enabled: boolean }
  'auto-launch:get': () => boolean
  'auto-launch:set': (enabled: boolean) => { ok: boolean; enabled: boolean }
}

export type UpdatePushes = {
  'update:checking': [nothing: Record<string, never>]
  'update:available': [update: { version: string; releaseDate: string }]
  'update:not-available': [nothing: Record<string, never>]
  'update:download-progress': [progress: UpdateProgress]
  'update:downloaded': [update: { version: string }]
  'update:error': [failure: { message: string }]
}

/** `percent` is a whole number. */
type UpdateProgress = { percent: number; transferred: number; total: number; bytesPerSecond: number }
