/** Development servers of the maker's own packages, started when their folders ship beside the app. */
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { OFFICE_PORT } from '../own-port.ts'

const MAX_START_MS = 15_000

export class SideBackends {
  readonly #packagesFolder: string
  readonly #compileCache: string
  readonly #logMain: (message: string) => void
  readonly #officePort: number
  readonly #children: ChildProcess[] = []
  #office: Promise<void> | null = null

  constructor(appFolder: string, logMain: (message: string) => void, officePort = OFFICE_PORT) {
    this.#packagesFolder = join(appFolder, 'packages')
    this.#compileCache = join(appFolder, 'build', 'node-cache')
    this.#logMain = logMain
    this.#officePort = officePort
  }

  startSideBackends() {
    this.#start('Helmhouse', join(this.#packagesFolder, 'helmhouse'), 'pnpm dev')
  }

  /** Its server takes a third of the app's own memory, so it starts for the first who needs it. Resolves when it answers. */
  openOffice(): Promise<void> {
    this.#office ??= this.#startOffice()
    return this.#office
  }

  /** Each backend is a shell with servers behind it, so the whole process group ends. */
  killSideBackends() {
    for (const child of this.#children.splice(0)) {
      const running = child.exitCode === null && child.signalCode === null
      if (!child.pid || !running) continue // by now the id may belong to another program
      try {
        process.kill(-child.pid)
      } catch {
        child.kill()
      }
    }
  }

  async #startOffice() {
    // Another program has its port, and the server would end at once. The next who needs it looks again.
    if (await isListening(this.#officePort)) {
      this.#office = null
      return
    }
    const roomlet = join(this.#packagesFolder, 'roomlet')
    this.#buildRoomletCore(join(roomlet, 'packages', 'core'))
    const server = this.#start('Roomlet', roomlet, 'npm run dev')
    // The next who needs it starts another one.
    server?.once('exit', () => {
      this.#office = null
    })
    const deadline = Date.now() + MAX_START_MS
    while (server?.pid && server.exitCode === null && server.signalCode === null && Date.now() < deadline) {
      if (await isListening(this.#officePort)) return
      await wait(50)
    }
  }

  #start(name: string, folder: string, command: string): ChildProcess | null {
    if (!existsSync(folder)) {
      this.#logMain(`${name} not found at ${folder} — skipping`)
      return null
    }
    this.#logMain(`Starting ${name} backend...`)
    const child = this.#runInBackground(command, folder)
    child.on('error', (error) => this.#logMain(`${name} failed to start: ${error.message}`))
    child.on('exit', (code) => this.#logMain(`${name} exited with code ${code}`))
    this.#children.push(child)
    return child
  }

  /** Not stopped at quit: half an output would pass for a whole one at the next start. */
  #buildRoomletCore(folder: string) {
    if (!existsSync(folder) || existsSync(join(folder, 'dist', 'index.js'))) return
    this.#logMain('Building Roomlet core package...')
    const build = this.#runInBackground('npm run build', folder)
    build.on('error', (error) => this.#logMain(`Roomlet core build failed to start: ${error.message}`))
    build.on('exit', (code) => {
      this.#logMain(code === 0 ? 'Roomlet core build finished' : `Roomlet core build failed with code ${code}`)
    })
  }

  #runInBackground(command: string, folder: string): ChildProcess {
    const ownGroup = process.platform !== 'win32' // there it would open a console window
    return spawn(command, {
      cwd: folder,
      shell: true,
      // By its input a backend learns when the app was killed and can't end it.
      stdio: ['pipe', 'ignore', 'ignore'],
      detached: ownGroup,
      // Without it Node would load its TypeScript compiler, which takes as much memory as the whole server.
      env: { ...process.env, NODE_COMPILE_CACHE: this.#compileCache },
    })
  }
}

function isListening(port: number): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const socket = connect(port, '127.0.0.1', () => resolve(true)).on('error', () => resolve(false))
  return promise.finally(() => socket.destroy())
}
