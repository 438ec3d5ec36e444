/** Everything behind the orbs, as the app starts, switches and ends it. */
import { join } from 'node:path'
import { OrbBridge, type OrbBridgeDependencies } from './orb-bridge.ts'
import { OrbBrowsers } from './orb-browser.ts'
import { OrbData } from './orb-data.ts'
import { OrbJobs } from './orb-jobs.ts'
import { OrbPipelines } from './orb-pipelines.ts'
import { OrbStorage } from './orb-storage.ts'
import { OrbStore } from './orb-store.ts'

/**
 * Builds the stores and services of the orbs once, gives them to one OrbBridge and passes on what
 * the app wants of them. Built names the parts of the bridge's dependencies that are made here, so
 * the app has to supply only the rest. The theme also lives here, and the bridge asks for it
 * through a function, so that it sees each change.
 */
type Built = 'store' | 'storage' | 'data' | 'jobs' | 'pipelines' | 'browsers' | 'getTheme'
type Dependencies = Omit<OrbBridgeDependencies, Built> &
  Pick<ConstructorParameters<typeof OrbData>[0], 'scriptCommand'> & {
    logError: (message: string, error: unknown) => void
  }

export class OrbHost {
  readonly store: OrbStore
  readonly storage: OrbStorage
  readonly bridge: OrbBridge
  readonly #data: OrbData
  readonly #jobs: OrbJobs
  readonly #browsers = new OrbBrowsers()
  #theme: 'dark' | 'light' = 'dark'

  constructor(dependencies: Dependencies) {
    const { getUserDataRoot, scriptCommand } = dependencies
    this.store = new OrbStore(getUserDataRoot)
    this.storage = new OrbStorage(getUserDataRoot)
    this.#data = new OrbData({ scriptCommand, getOrbDir: (orbId) => this.store.getOrbDir(orbId) })
    this.#jobs = new OrbJobs(dependencies)
    this.bridge = new OrbBridge({
      ...dependencies,
      store: this.store,
      storage: this.storage,
      data: this.#data,
      jobs: this.#jobs,
      browsers: this.#browsers,
      pipelines: new OrbPipelines(() => join(getUserDataRoot(), 'models')),
      getTheme: () => this.#theme,
    })
  }

  ensureOrbDirs(): void {
    this.store.ensureOrbDirs()
  }

  setContext({ theme }: { theme?: 'dark' | 'light' }): void {
    // Without a theme the last one stays.
    if (theme) this.#theme = theme === 'light' ? 'light' : 'dark'
  }

  setOrbCronHandler(run: (orbId: string, action: unknown) => void): void {
    this.#jobs.setHandler(run)
  }

  restoreOrbCronJobs(): void {
    this.#jobs.restore()
  }

  /** An orb that was removed leaves its values and jobs, which would confuse another one that gets its id. */
  findFreeId(wanted: string): string {
    const isTaken = (id: string) =>
      this.store.hasFolder(id) || this.store.findOrb(id) || this.storage.has(id) || this.#jobs.list(id).length > 0
    let free = wanted
    // Counts from 2 until nothing is left under the id: with 'notes' and 'notes-2' taken, the
    // answer is 'notes-3'.
    for (let count = 2; isTaken(free); count++) free = `${wanted}-${count}`
    return free
  }

  uninstall(orbId: string): { success: true } {
    // Comes before the removal, because the process holds the databases in that folder open.
    this.#data.close(orbId)
    return this.store.removeOrbFiles(orbId)
  }

  closeAllOrbDatabases(): void {
    this.#data.closeAll()
    // Nobody waits for the browsers: this returns while they may still be closing.
    void this.#browsers.closeAll()
  }

  /** Another account's orbs come next. */
  resetOrbHostState(): void {
    this.closeAllOrbDatabases()
    // Stops only the timers. The jobs stay in their file, from which restoreOrbCronJobs starts
    // them again.
    this.#jobs.stopAll()
  }
}
