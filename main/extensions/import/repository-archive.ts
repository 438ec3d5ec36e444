/** Downloads a GitHub repository, or one folder of it, as a single archive that is unpacked on the way. */
import type { ChildProcess } from 'node:child_process'
import type { Writable } from 'node:stream'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import { outsideAddress } from '../../outside-address.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { spawnWithApp } from '../../programs/spawn-with-app.ts'

const MAX_ERROR_LENGTH = 10_000

export type RepositoryArchive = {
  /** As `<owner>/<name>`. */
  repo: string
  /** A branch, tag or commit; the default branch when absent. */
  ref?: string
  /** Only this folder of it; the whole repository when absent. */
  folder?: string
  token?: string
}

type Limits = { transferSeconds: number; timeoutMs: number }

/** Rejects with what the program has said that failed first; the status of a refused download stands in it. */
export async function downloadRepository(
  { repo, ref, folder, token }: RepositoryArchive,
  target: string,
  programs: LocalPrograms,
  { transferSeconds, timeoutMs }: Limits,
): Promise<void> {
  const address = outsideAddress(
    `https://api.github.com/repos/${repo}/tarball${ref ? `/${encodeURIComponent(ref)}` : ''}`,
  )
  const headers = ['Accept: application/vnd.github+json', 'X-GitHub-Api-Version: 2022-11-28']
  const download = start(programs, 'curl', [
    ...['--silent', '--show-error', '--location', '--fail', '--max-time', `${transferSeconds}`],
    ...['--user-agent', 'tarvio-agent-import', ...headers.flatMap((header) => ['--header', header])],
    ...['--config', '-', '--', address],
  ])
  const unpack = start(programs, 'tar', [
    ...['-xz', `--strip-components=${1 + (folder?.split('/').length ?? 0)}`, '-C', target],
    ...(folder ? [...(process.platform === 'linux' ? ['--wildcards'] : []), `*/${folder}`] : []),
  ])
  // Other programs can read a command line, but not this.
  download.input.end(token ? `header = ${JSON.stringify(`Authorization: Bearer ${token}`)}\n` : '')
  download.child.stdout?.on('error', () => {}).pipe(unpack.input)
  let isCutOff = false
  unpack.child.once('close', () => {
    isCutOff = download.child.exitCode === null
    download.child.stdout?.destroy()
  })

  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(new Error(`timed out after ${timeoutMs}ms`)), timeoutMs)
  try {
    const ends = Promise.all([settle(download.end), settle(unpack.end)])
    const [downloaded, unpacked] = await Promise.race([late.promise, ends])
    // A refused download gives an archive that is none, and the end of the unpacking a download that can't go on.
    if (!downloaded.ok && !isCutOff) throw new Error(downloaded.error)
    if (!unpacked.ok) throw new Error(unpacked.error)
  } finally {
    clearTimeout(timer)
    download.kill()
    unpack.kill()
  }
}

type Started = { child: ChildProcess; input: Writable; end: Promise<void>; kill(): void }

function start(programs: LocalPrograms, name: string, args: string[]): Started {
  const program = programs.find(name) ?? name
  const child = spawnWithApp(program, args, {
    env: programs.environmentFor(program),
    stdio: ['pipe', 'pipe', 'pipe'],
  })
  let errors = ''
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    errors = (errors + text).slice(0, MAX_ERROR_LENGTH)
  })
  const end = new Promise<void>((resolve, reject) => {
    child.once('error', (error) => reject(new Error(`${name} failed: ${errorMessage(error)}`)))
    child.once('close', (code) => {
      if (code === 0) resolve()
      else reject(new Error(errors.trim() || `${name} exited with code ${code}`))
    })
  })
  const input = child.stdin as Writable
  input?.on('error', () => {}) // it has ended before it had read all
  return { child, input, end, kill: () => killGroup(child) }
}

function killGroup(child: ChildProcess) {
  if (!child.pid || child.exitCode !== null || child.signalCode !== null) return
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    child.kill('SIGKILL')
  }
}
