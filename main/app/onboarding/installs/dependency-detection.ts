/** Which developer tools are on this computer, and whether the user has signed in to them. Looking changes nothing. */
import type { CliSignIns, ToolAuthState } from '../../../programs/cli-sign-ins.ts'
import type { LocalPrograms } from '../../../programs/local-programs.ts'
import { DEFAULT_OLLAMA_MODEL, type OllamaModelCheck, type OllamaModels } from './ollama-models.ts'

/**
 * `as const` keeps the ids as literal types, and `ToolId` is derived from them. A new row
 * therefore extends `ToolId` and is detected without further changes, but its sign-in, if it has
 * one, must be added to `#signInOf`.
 */
export const DEPENDENCY_DETECTORS = [
  { id: 'homebrew', displayName: 'Homebrew', binaryName: 'brew' },
  { id: 'node', displayName: 'Node.js', binaryName: 'node' },
  { id: 'npm', displayName: 'npm', binaryName: 'npm' },
  { id: 'bun', displayName: 'Bun', binaryName: 'bun' },
  { id: 'claude', displayName: 'Claude Code', binaryName: 'claude' },
  { id: 'codex', displayName: 'Codex CLI', binaryName: 'codex' },
  { id: 'gemini', displayName: 'Gemini CLI', binaryName: 'gemini' },
  { id: 'ollama', displayName: 'Ollama', binaryName: 'ollama' },
] as const
type Detector = (typeof DEPENDENCY_DETECTORS)[number]
export type ToolId = Detector['id']

/**
 * Applies to each program by itself. As the tools are asked side by side, eight that hang cost
 * about 5 seconds together, not 40.
 */
const VERSION_TIMEOUT_MS = 5_000

export type ToolDetection = {
  id: ToolId
  displayName: string
  binaryName: string
  installed: boolean
  path: string | null
  version: string | null
  /** Absent for tools without a sign-in. */
  auth?: ToolAuthState
  /**
   * Why the version could not be read. It can stand beside `installed: true`, and a tool that was
   * not found has none.
   */
  error?: string
}

type ProviderAuth = { authenticated: boolean; source?: string }

export type DependencyDetection = {
  checkedAt: string
  platform: NodeJS.Platform
  /**
   * A new detection fills in all tools, but one read back from the state file may lack some.
   */
  tools: Partial<Record<ToolId, ToolDetection>>
  providerAuth: Record<'claude' | 'codex' | 'gemini' | 'ollama', ProviderAuth>
  defaultOllamaModel: OllamaModelCheck
}

type Dependencies = {
  programs: LocalPrograms
  signIns: CliSignIns
  ollamaModels: OllamaModels
  platform: NodeJS.Platform
  now: () => number
}

export class DependencyDetectors {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Asks all tools at once, but the model check has to wait for them because it needs the path of
   * Ollama, which is null if there is none. If looking for one tool throws, the whole detection
   * fails.
   */
  async detectDependencies(): Promise<DependencyDetection> {
    const { ollamaModels, platform, now } = this.#dependencies
    const detections = await Promise.all(DEPENDENCY_DETECTORS.map((detector) => this.detectTool(detector)))
    const tools = Object.fromEntries(detections.map((tool) => [tool.id, tool])) as Record<ToolId, ToolDetection>
    // Without sign-in information a provider counts as not signed in.
    const authOf = (id: ToolId): ProviderAuth => tools[id].auth ?? { authenticated: false }
    return {
      checkedAt: new Date(now()).toISOString(),
      platform,
      tools,
      providerAuth: {
        claude: authOf('claude'),
        codex: authOf('codex'),
        gemini: authOf('gemini'),
        ollama: authOf('ollama'),
      },
      defaultOllamaModel: await ollamaModels.listOllamaModels(tools.ollama.path, DEFAULT_OLLAMA_MODEL),
    }
  }

  /** Looks only for the program, without running anything. */
  isInstalled(id: ToolId): boolean {
    // Found for each `ToolId`, because that type is derived from this table.
    const { binaryName } = DEPENDENCY_DETECTORS.find((detector) => detector.id === id)!
    return this.#dependencies.programs.find(binaryName) !== null
  }

  /** A tool that does not even tell its version still counts as installed. */
  async detectTool(detector: Detector): Promise<ToolDetection> {
    const { programs } = this.#dependencies
    // Comes before the rest because both the version call and the sign-in of Claude Code need the
    // path.
    const path = await programs.findWithLoginShell(detector.binaryName)
    // For a missing tool the null passes straight through, so nothing is run and no error arises.
    // Its sign-in is still looked up, since that may exist without the program.
    const [version, auth] = await Promise.all([
      path ? programs.run(path, ['--version'], VERSION_TIMEOUT_MS) : null,
      this.#signInOf(detector.id, path),
    ])
    // `auth` and `error` are added only when there is something to tell. The version is also null
    // when the program succeeds but prints nothing except blank lines.
    return {
      ...detector,
      installed: path !== null,
      path,
      version: version?.ok ? firstLine(version.output) : null,
      ...(auth && { auth }),
      ...(version && !version.ok && { error: version.error }),
    }
  }

  /**
   * Homebrew, Node.js, npm and Bun match no case and yield undefined, which leaves `auth` out of
   * their detection. Only Claude Code gets the path.
   */
  #signInOf(id: ToolId, path: string | null): ToolAuthState | Promise<ToolAuthState> | undefined {
    const { signIns } = this.#dependencies
    switch (id) {
      case 'claude':
        return signIns.claude(path)
      case 'codex':
        return signIns.codex()
      case 'gemini':
        return signIns.gemini()
      case 'ollama':
        return signIns.ollama()
    }
  }
}

/**
 * Takes the first line that is not blank, without the spaces around it: '\nv24.1.0\nmore' gives
 * 'v24.1.0'. Text without such a line gives null, not an empty version.
 */
function firstLine(text: string): string | null {
  return (
    text
      .split('\n')
      .find((line) => line.trim())
      ?.trim() ?? null
  )
}
