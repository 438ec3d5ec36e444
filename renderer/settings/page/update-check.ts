/** The running version, a check for a newer one, and whether new ones come by themselves. */
import { create } from 'zustand'
import { NO_UPDATER } from '../../../window-bridge/updates.ts'
import type { UpdatesBridge } from '../../../window-bridge/updates-bridge.ts'

/**
 * Each phase carries only the data its sentence needs, so a version can be read only after the
 * phase has been narrowed to one that has it.
 */
export type UpdateCheckState =
  | { phase: 'idle' | 'checking' | 'up-to-date' | 'error' | 'impossible' }
  | { phase: 'downloading'; version: string; percent: number }
  /** The user has turned downloads off. */
  | { phase: 'available' | 'ready'; version: string }

type UpdateCheck = {
  version: string
  /** null until it was asked for. */
  autoEnabled: boolean | null
  /**
   * True while setAutoEnabled waits for its answer.
   */
  busy: boolean
  state: UpdateCheckState
  /** For as long as it is shown; returns what ends it. */
  open(): () => void
  setAutoEnabled(enabled: boolean): Promise<void>
  checkNow(): Promise<void>
}

/** A finished check normally tells of itself before. */
const SILENT_CHECK_MS = 5_000

/**
 * The bridge is handed in, so the store touches the main process only through it.
 */
export function createUpdateCheck(bridge: UpdatesBridge['update']) {
  // One timer for the whole store, kept outside its state because nothing is drawn from it.
  let silence: ReturnType<typeof setTimeout>

  return create<UpdateCheck>((set, get) => ({
    version: '',
    autoEnabled: null,
    busy: false,
    state: { phase: 'idle' },
    // Starts afresh at idle, so the outcome of an earlier visit is not shown again. The listeners
    // move the phase only from the phases they name, except onDownloaded, which leads to 'ready'
    // from anywhere.
    open() {
      set({ state: { phase: 'idle' } })
      void bridge.getCurrentVersion().then((version) => set({ version: `${version || ''}` }))
      // No answer on record counts as on.
      void bridge.getAutoEnabled().then((enabled) => set({ autoEnabled: enabled ?? true }))
      const leave = [
        bridge.onAvailable(({ version }) => {
          // Only a check started with checkNow may move the card; news that comes while it is idle
          // is passed over.
          if (get().state.phase !== 'checking') return
          // Not yet known (null) counts as on; only a definite false leads to 'available' in place
          // of 'downloading'.
          const isComing = get().autoEnabled !== false
          set({ state: isComing ? { phase: 'downloading', version, percent: 0 } : { phase: 'available', version } })
        }),
        bridge.onNotAvailable(() => {
          if (get().state.phase === 'checking') set({ state: { phase: 'up-to-date' } })
        }),
        bridge.onDownloadProgress(({ percent }) => {
          const { state } = get()
          if (state.phase !== 'downloading') return
          // Whole numbers from 0 to 100: 41.6 becomes 42, and 100.4 becomes 100.
          set({ state: { ...state, percent: Math.min(100, Math.max(0, Math.round(percent))) } })
        }),
        bridge.onDownloaded(({ version }) => set({ state: { phase: 'ready', version } })),
        bridge.onError(() => {
          // While checking, a failure is taken from the answer in checkNow and not from this
          // event.
          if (get().state.phase === 'downloading') set({ state: { phase: 'error' } })
        }),
      ]
      return () => {
        for (const stop of leave) stop()
      }
    },
    async setAutoEnabled(enabled) {
      // A second change is dropped until the first has been answered, so two answers cannot cross.
      if (get().busy) return
      set({ autoEnabled: enabled, busy: true })
      const answer = await bridge.setAutoEnabled(enabled)
      // The switch moved at once; now the answer decides, and may move it back.
      set({ autoEnabled: answer.enabled, busy: false })
    },
    async checkNow() {
      const { phase } = get().state
      if (phase === 'checking' || phase === 'downloading') return
      clearTimeout(silence) // of the check before
      set({ state: { phase: 'checking' } })
      const answer = await bridge.checkNow()
      // One reason gets a phase of its own, because trying again would not help there.
      if (!answer.ok) return set({ state: { phase: answer.reason === NO_UPDATER ? 'impossible' : 'error' } })
      // If no event has moved the phase on within five seconds, the check counts as having found
      // nothing. An event that came sooner leaves the timer nothing to do.
      silence = setTimeout(() => {
        if (get().state.phase === 'checking') set({ state: { phase: 'up-to-date' } })
      }, SILENT_CHECK_MS)
    },
  }))
}

/**
 * There is no default case: under strict checks a new phase without a sentence fails to compile.
 */
export function describeUpdate(state: UpdateCheckState): string {
  switch (state.phase) {
    case 'idle':
      return 'Click "Check for updates" to look for a newer version.'
    case 'checking':
      return 'Checking for updates…'
    case 'up-to-date':
      return "You're on the latest version."
    case 'downloading':
      return `Downloading ${state.version}… ${state.percent}%`
    case 'available':
      return `${state.version} is available. Turn on "Update automatically" and check again to download it.`
    case 'ready':
      return `${state.version} is ready — restart to install.`
    case 'error':
      return "Couldn't check for updates. Try again in a bit."
    case 'impossible':
      return NO_UPDATER
  }
}
