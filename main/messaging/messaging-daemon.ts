/**
 * Keeps the messaging daemon running for the mounted account: as a login service where the app is installed, and otherwise as a
 * child process that ends with the app.
 */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { AppHost } from '../../desktop/desktop-shell.ts'
import { readProxy } from '../../desktop/user-proxy.ts'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import { isRecord } from '../../window-bridge/shapes.ts'
import type { AccountProfiles } from '../app/accounts/account-profiles.ts'
import type { ExternalChannels } from '../channels/index.ts'
import { parseJson } from '../parse-json.ts'
import type { LocalPrograms } from '../programs/local-programs.ts'
import { spawnWithApp } from '../programs/spawn-with-app.ts'
import { DAEMON_ENTRY_FILE, DAEMON_PORT } from './daemon-contract.ts'
import type { DaemonControlClient } from './daemon-control-client.ts'
import { readOrCreateDaemonControlToken } from './daemon-control-token.ts'
import { installDaemonService, uninstallDaemonService } from './daemon-service.ts'

const PROBE_TIMEOUT_MS = 1_000
const SUPERVISE_INTERVAL_MS = 30_000
const READY_TIMEOUT_MS = 15_000
const READY_CHECK_MS = 200
const STOP_TIMEOUT_MS = 1_500
const LISTENER_END_MS = 500
const COMMAND_TIMEOUT_MS = 5_000
const NOT_STARTED = `The background service could not be started. Another program may be using its port, ${DAEMON_PORT}.`

/** `unauthorized` and `incompatible`: something else answers there, such as the daemon of another account. */
type Probe = 'ready' | 'unauthorized' | 'incompatible' | 'dead'

type Dependencies = {
  app: Pick<AppHost, 'version' | 'packaged' | 'appFolder' | 'resourcesFolder' | 'scriptCommand'>
  accounts: Pick<AccountProfiles, 'getAccountUserDataRoot' | 'getAccountTarvioRoot' | 'getCurrentAccountId'>
  externalChannels: Pick<ExternalChannels, 'hasExternalChannelAccounts'>
  daemonControl: Pick<DaemonControlClient, 'daemonFetch'>
  programs: Pick<LocalPrograms, 'run'>
  environment: NodeJS.ProcessEnv
  log: (message: string) => void
}

export class MessagingDaemon {
  readonly #dependencies: Dependencies
  #stoppedByUser = false
  /** Started now, it would serve the account that is being left. */
  #isAccountChanging = false
  #child: ChildProcess | null = null
  /** Several ask for it at once when the app starts. */
  #ensuring: Promise<Result> | null = null
  #supervisor: NodeJS.Timeout | null = null
  /** Of the daemon that answered last. */
  #runningVersion: unknown
  /** Only at the start: were the app's files replaced while it runs, a new daemon would never be of its own version. */
  #mayBeOutdated = true

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Answers once the daemon takes orders, or can't be started. */
  ensureDaemon(reason: string): Promise<Result> {
    const obstacle = this.#findObstacle()
    if (obstacle) return Promise.resolve(refuse(obstacle))
    this.#ensuring ??= this.#ensure(reason).finally(() => {
      this.#ensuring = null
    })
    return this.#ensuring
  }

  /** The user wants it. */
  install(): Promise<Result> {
    this.#stoppedByUser = false
    this.startDaemonSupervisor()
    return this.ensureDaemon('ipc:install')
  }

  /** It stays away until the user wants it again, or the app is started anew. */
  async uninstall(): Promise<Result> {
    this.#stoppedByUser = true
    await this.#ensuring // or what is being started now would stay
    if (this.#dependencies.app.packaged) await uninstallDaemonService()
    else this.#endChild()
    return { ok: true }
  }

  startDaemonSupervisor(): void {
    this.#supervisor ??= setInterval(() => void this.#supervise(), SUPERVISE_INTERVAL_MS).unref()
  }

  async stopDaemonForProfileSwitch(reason: string): Promise<void> {
    const { app, log } = this.#dependencies
    this.#isAccountChanging = true
    try {
      await this.#ensuring
      const probe = await this.#probe()
      if (!app.packaged) {
        await this.#stopChild(`profile-switch:${reason}`)
        if (probe !== 'dead') await this.#endStaleDaemons(`profile-switch:${reason}`)
      } else if (probe !== 'dead') {
        await uninstallDaemonService()
        log(`[daemon:profile-switch] stopped launchd daemon before switching profile (${reason})`)
      }
    } catch (error) {
      log(`[daemon:profile-switch] stop failed (${reason}): ${errorMessage(error)}`)
    }
  }

  async restartDaemonAfterProfileSwitch(reason: string): Promise<void> {
    const { externalChannels, log } = this.#dependencies
    this.#isAccountChanging = false
    if (this.#stoppedByUser) return
    try {
      if (!externalChannels.hasExternalChannelAccounts()) {
        return log(
          `[daemon:profile-switch] skipped restart; no external-channel accounts for mounted profile (${reason})`,
        )
      }
      this.startDaemonSupervisor()
      const answer = await this.ensureDaemon(`profile switch: ${reason}`)
      if (!answer.ok) log(`[daemon:profile-switch] restart failed: ${answer.error}`)
    } catch (error) {
      log(`[daemon:profile-switch] restart threw: ${errorMessage(error)}`)
    }
  }

  /** A login service goes on without the app. */
  close(): void {
    if (this.#supervisor) clearInterval(this.#supervisor)
    this.#supervisor = null
    this.#endChild()
  }

  async #supervise() {
    const { externalChannels, log } = this.#dependencies
    try {
      if (this.#stoppedByUser || this.#isAccountChanging || !externalChannels.hasExternalChannelAccounts()) return
      if ((await this.#probe()) === 'ready') return
      log('[daemon:supervisor] daemon unreachable — respawning')
      await this.ensureDaemon('supervisor')
    } catch (error) {
      log(`[daemon:supervisor] ${errorMessage(error)}`)
    }
  }

  /** Why it may not run now. */
  #findObstacle(): string | null {
    if (this.#stoppedByUser) return 'daemon was explicitly stopped by user'
    return this.#isAccountChanging ? 'the account is being changed' : null
  }

  async #ensure(reason: string): Promise<Result> {
    const { app, log } = this.#dependencies
    const tell = (message: string) => log(`[daemon:ensure ${reason}] ${message}`)
    const probe = await this.#probe()
    const isOutdated = this.#mayBeOutdated && app.packaged && this.#runningVersion !== app.version
    this.#mayBeOutdated = false
    if (probe === 'ready' && !isOutdated) return { ok: true }
    if (probe === 'ready') tell('the login service is of another version; starting it anew')
    else if (probe !== 'dead') {
      tell(`daemon control probe=${probe}; replacing dev daemon if possible`)
      if (!app.packaged) {
        await this.#stopChild(`ensure:${probe}`)
        await this.#endStaleDaemons(`ensure:${probe}`)
      }
    }
    const obstacle = this.#findObstacle()
    if (obstacle) return refuse(obstacle)
    try {
      if (!app.packaged && this.#child) {
        tell('dev daemon child already alive, treating as ok')
        const answer = await this.#waitUntilReady() // it may still be starting
        if (answer.ok || !this.#child || this.#findObstacle()) return answer
        await this.#stopChild('hangs')
      }
      if (app.packaged) await this.#installService(tell)
      else this.#startChild(tell)
      return await this.#waitUntilReady()
    } catch (error) {
      tell(`failed: ${errorMessage(error)}`)
      return refuse(errorMessage(error))
    }
  }

  async #waitUntilReady(): Promise<Result> {
    const deadline = performance.now() + READY_TIMEOUT_MS
    while (performance.now() < deadline) {
      if ((await this.#probe()) === 'ready') return { ok: true }
      const obstacle = this.#findObstacle()
      if (obstacle) return refuse(obstacle)
      if (!this.#dependencies.app.packaged && !this.#child) return refuse(NOT_STARTED)
      await wait(READY_CHECK_MS)
    }
    return refuse(NOT_STARTED)
  }

  async #probe(): Promise<Probe> {
    const { accounts, daemonControl } = this.#dependencies
    try {
      readOrCreateDaemonControlToken(accounts.getAccountUserDataRoot())
      const response = await daemonControl.daemonFetch('/capabilities', { timeoutMs: PROBE_TIMEOUT_MS })
      if (response.status === 401) return 'unauthorized'
      if (response.status === 404) return 'incompatible'
      if (!response.ok) return 'dead'
      const answer = parseJson(await response.text())
      if (!isRecord(answer) || answer.pushToThread !== true) return 'incompatible'
      this.#runningVersion = answer.version
      void this.#handOverProxy()
      return 'ready'
    } catch {
      return 'dead'
    }
  }

  /** Laptops change networks while the daemon runs, and a login service has never heard of the user's proxy. */
  async #handOverProxy() {
    const { daemonControl, environment, log } = this.#dependencies
    try {
      await daemonControl.daemonFetch('/proxy', { method: 'POST', body: readProxy(environment) })
    } catch (error) {
      log(`[daemon:proxy] not handed over: ${errorMessage(error)}`)
    }
  }

  async #installService(tell: (message: string) => void) {
    const { app, accounts } = this.#dependencies
    const daemonBinPath = join(app.resourcesFolder, 'tarvio-daemon')
    tell(`mode=launchd bin=${daemonBinPath}`)
    await installDaemonService({
      daemonBinPath,
      userData: accounts.getAccountUserDataRoot(),
      tarvioRoot: accounts.getAccountTarvioRoot(),
      clerkUserId: accounts.getCurrentAccountId(),
    })
    tell('launchctl load complete')
  }

  #startChild(tell: (message: string) => void) {
    const { app, accounts, environment, log } = this.#dependencies
    const script = join(app.appFolder, DAEMON_ENTRY_FILE)
    tell(`mode=dev-child bin=${script}`)
    const { command, args, env } = app.scriptCommand(script, [])
    const child = spawnWithApp(command, args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      env: {
        ...environment,
        ...env,
        // Without what the app has compiled already, Node would load its compiler, which takes more memory than all the rest.
        NODE_COMPILE_CACHE: join(app.appFolder, 'build', 'node-cache'),
        TARVIO_USER_DATA_PATH: accounts.getAccountUserDataRoot(),
        TARVIO_TARVIO_ROOT: accounts.getAccountTarvioRoot(),
        TARVIO_CLERK_USER_ID: accounts.getCurrentAccountId(),
      },
    })
    this.#child = child
    const forget = () => {
      if (this.#child === child) this.#child = null
    }
    child.stdout?.on('data', (text) => log(`[tarvio-daemon] ${String(text).trimEnd()}`))
    child.stderr?.on('data', (text) => log(`[tarvio-daemon:err] ${String(text).trimEnd()}`))
    child.once('exit', (code, signal) => {
      log(`[tarvio-daemon] exited code=${code} signal=${signal}`)
      forget()
    })
    child.once('error', (error) => {
      log(`[tarvio-daemon] spawn error: ${error.message}`)
      forget()
    })
    tell(`dev daemon child spawned pid=${child.pid}`)
  }

  #endChild() {
    this.#child?.kill()
    this.#child = null
  }

  async #stopChild(reason: string) {
    const child = this.#child
    if (!child) return
    this.#dependencies.log(`[daemon:${reason}] stopping dev daemon child pid=${child.pid}`)
    const ended = once(child, 'exit')
    this.#endChild()
    const force = setTimeout(() => child.kill('SIGKILL'), STOP_TIMEOUT_MS)
    await ended
    clearTimeout(force)
  }

  /** Only daemons of ours: the port may belong to any other program. */
  async #endStaleDaemons(reason: string) {
    const { programs, log } = this.#dependencies
    const read = async (program: string, ...args: string[]) => {
      const answer = await programs.run(program, args, COMMAND_TIMEOUT_MS)
      return answer.ok ? answer.output : ''
    }
    const listeners = (await read('lsof', `-tiTCP:${DAEMON_PORT}`, '-sTCP:LISTEN')).match(/\d+/g) ?? []
    for (const id of listeners.map(Number)) {
      const command = await read('ps', '-o', 'command=', '-p', `${id}`)
      if (id === process.pid || !command.includes(DAEMON_ENTRY_FILE)) continue
      log(`[daemon:${reason}] killing stale dev daemon listener pid=${id}`)
      try {
        process.kill(id, 'SIGTERM')
      } catch {
        continue // it has ended by itself
      }
      await wait(LISTENER_END_MS)
    }
  }
}

function refuse(error: string): Result {
  return { ok: false, error }
}
