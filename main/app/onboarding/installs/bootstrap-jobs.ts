/** The developer tools that the wizard installs, in the order in which it starts them. */
import type { BootstrapJobId } from '../../../../window-bridge/onboarding.ts'
import type { DependencyDetection, ToolId } from './dependency-detection.ts'
import { DEFAULT_OLLAMA_MODEL } from './ollama-models.ts'

const MINUTE_MS = 60_000
/** Elsewhere than on a Mac, Homebrew is there only for these. Whoever has them would be asked to install it for nothing. */
const FROM_HOMEBREW: ToolId[] = ['node', 'npm']

/**
 * An installer that has to be fetched first, with the shell that its text is written for. In the
 * table below Ollama's script goes to sh, and the others go to /bin/bash.
 */
export type InstallerScript = { address: string; shell: '/bin/bash' | 'sh' }

/**
 * What all jobs share, joined with one of three shapes that `mode` tells apart. Checking `mode`
 * first is what gives access to the rest: only background jobs have a time limit, only terminal
 * jobs have `byHand`, and the ollama job has no `installs` at all.
 */
type Job = {
  id: BootstrapJobId
  title: string
  description: string
  /**
   * Ids of jobs, not of tools. In the table each required job stands before the one that needs it,
   * as install-homebrew does before install-node, and that before install-codex. A new entry
   * should keep to this.
   */
  requires: BootstrapJobId[]
  /** Otherwise it waits until the user asks for it. */
  autoStart: boolean
} & (
  | {
      mode: 'background'
      /** What must be there afterwards. */
      installs: ToolId[]
      run: { program: string; args: string[] } | InstallerScript
      timeoutMs: number
    }
  /** In a visible window, because the installer may ask for an administrator's password. */
  | {
      mode: 'terminal'
      installs: ToolId[]
      run: InstallerScript
      /** What the user is asked to do where no such window can be opened. */
      byHand: string
    }
  | { mode: 'ollama' }
)
/**
 * Picks the shapes of one mode, so that `BootstrapJob<'terminal'>` is known to have `byHand`.
 * Without an argument it covers all three.
 */
export type BootstrapJob<Mode extends Job['mode'] = Job['mode']> = Extract<Job, { mode: Mode }>

/**
 * Other code looks jobs up here by id: the title becomes the label on the pages, and the
 * description is the first message of a new record. An id that a record can carry must therefore
 * have an entry, or `toJobView` would throw.
 */
export const BOOTSTRAP_JOBS: BootstrapJob[] = [
  {
    id: 'install-homebrew',
    title: 'Install Homebrew',
    description: 'Installs the Homebrew package manager in a visible Terminal window.',
    installs: ['homebrew'],
    requires: [],
    autoStart: true,
    mode: 'terminal',
    run: { address: 'https://raw.githubusercontent.com/Homebrew/install/HEAD/install.sh', shell: '/bin/bash' },
    byHand: 'Please install Node.js with npm yourself, then start this again.',
  },
  {
    id: 'install-node',
    title: 'Install Node.js',
    description: 'Installs Node.js and npm through Homebrew once Homebrew is present.',
    installs: ['node', 'npm'],
    requires: ['install-homebrew'],
    autoStart: true,
    mode: 'background',
    run: { program: 'brew', args: ['install', 'node'] },
    timeoutMs: 20 * MINUTE_MS,
  },
  {
    id: 'install-bun',
    title: 'Install Bun',
    description: 'Installs Bun using the official user-scoped installer.',
    installs: ['bun'],
    requires: [],
    autoStart: true,
    mode: 'background',
    run: { address: 'https://bun.sh/install', shell: '/bin/bash' },
    timeoutMs: 10 * MINUTE_MS,
  },
  {
    id: 'install-claude-code',
    title: 'Install Claude Code',
    description: 'Installs Claude Code using the official native installer.',
    installs: ['claude'],
    requires: [],
    autoStart: true,
    mode: 'background',
    run: { address: 'https://claude.ai/install.sh', shell: '/bin/bash' },
    timeoutMs: 10 * MINUTE_MS,
  },
  {
    id: 'install-codex',
    title: 'Install Codex CLI',
    description: 'Installs the OpenAI Codex CLI through npm.',
    installs: ['codex'],
    requires: ['install-node'],
    autoStart: true,
    mode: 'background',
    run: { program: 'npm', args: ['i', '-g', '@openai/codex'] },
    timeoutMs: 10 * MINUTE_MS,
  },
  {
    id: 'install-gemini',
    title: 'Install Gemini CLI',
    description: 'Installs the Google Gemini CLI through npm.',
    installs: ['gemini'],
    requires: ['install-node'],
    autoStart: true,
    mode: 'background',
    run: { program: 'npm', args: ['install', '-g', '@google/gemini-cli'] },
    timeoutMs: 10 * MINUTE_MS,
  },
  {
    id: 'install-ollama',
    title: 'Install Ollama',
    description: 'Installs Ollama in a visible Terminal window.',
    installs: ['ollama'],
    requires: [],
    autoStart: false,
    mode: 'terminal',
    run: { address: 'https://ollama.com/install.sh', shell: 'sh' },
    byHand: 'Please install Ollama from ollama.com yourself, then try again.',
  },
  {
    id: 'pull-ollama-default-model',
    title: `Pull ${DEFAULT_OLLAMA_MODEL}`,
    description: 'Starts the Ollama daemon and pulls the default local fallback model.',
    requires: ['install-ollama'],
    autoStart: false,
    mode: 'ollama',
  },
]

/**
 * Judges by what was found on the computer, not by how an earlier run of the job ended. Before the
 * first detection nothing counts as present. The ollama job has to be answered before `installs`
 * is read, because it has none.
 */
export function isSatisfied(job: BootstrapJob, detection: DependencyDetection | null): boolean {
  if (!detection) return false
  if (job.mode === 'ollama') return detection.defaultOllamaModel.present
  // `tools` may lack an entry, and a missing one counts as not installed.
  const hasAll = (tools: ToolId[]) => tools.every((tool) => detection.tools[tool]?.installed)
  // On Linux with node and npm but without brew, the Homebrew job is satisfied. With node alone it
  // is not, because npm is missing too. On a Mac only brew itself will do.
  const isNeedless = job.id === 'install-homebrew' && detection.platform !== 'darwin' && hasAll(FROM_HOMEBREW)
  return isNeedless || hasAll(job.installs)
}
