/** What a coding CLI is told about the folder in which it works. */
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { requireRegularFile } from '../../files/regular-file.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'

const GIT_TIMEOUT_MS = 3_000

/** What the repository's own settings would have git run or fetch, whoever has put them into the folder. */
const WITHOUT_PROGRAMS = ['core.fsmonitor=false', 'log.showSignature=false', 'protocol.allow=never']
/** Such settings that cannot be turned off like that. */
const RUNS_PROGRAMS = /^(?:local|worktree)\t(?:(?:filter|protocol)\.|remote\..*\.(?:uploadpack|vcs)$)/im

/** Empty where git does not answer, for instance outside a work tree, and where it would run a program from the folder. */
export async function describeGitContext(programs: LocalPrograms, folder: string): Promise<string> {
  const settled = WITHOUT_PROGRAMS.flatMap((setting) => ['-c', setting])
  // Without the lock, the user's own git is not held up.
  const git = (...args: string[]) =>
    programs.run('git', ['--no-optional-locks', ...settled, '-C', folder, ...args], GIT_TIMEOUT_MS)
  const settings = await git('config', '--list', '--show-scope', '--name-only')
  if (!settings.ok || RUNS_PROGRAMS.test(settings.output)) return ''
  const answers = await Promise.all([
    git('rev-parse', '--abbrev-ref', 'HEAD'),
    git('log', '--oneline', '-5'),
    git('status', '--short', '--ignore-submodules'), // they have settings of their own
  ])
  if (!answers.every(({ ok }) => ok)) return ''
  const [branch, commits, status] = answers.map(({ output }) => output.trim()) as [string, string, string]
  const changes = status ? status.split('\n').length : 0
  const count = changes ? ` (${changes} uncommitted change${changes === 1 ? '' : 's'})` : ''
  return `Git branch: ${branch}${count}${commits && `\nRecent commits:\n${commits}`}`
}

/** The folder's own name where no package names the project; empty for a package without a name. */
export async function readProjectName(folder: string): Promise<string> {
  try {
    const path = join(folder, 'package.json')
    await requireRegularFile(path)
    const description: unknown = JSON.parse(await readFile(path, 'utf8'))
    return isRecord(description) && isText(description.name) ? description.name : ''
  } catch {
    return basename(folder)
  }
}
