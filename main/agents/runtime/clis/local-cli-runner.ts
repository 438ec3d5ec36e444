/** Runs one of the coding CLIs for a single prompt. How long that may take is for the caller to say. */
import { ClassifierCliError } from '../../../channels/index.ts'
import { WITHOUT_HISTORY } from '../../../cli/claude-environment.ts'
import type { CliProcesses } from '../../../cli/processes/cli-processes.ts'
import type { LocalPrograms } from '../../../programs/local-programs.ts'
import type { AgentAdapterType } from '../../../providers/agent-models.ts'
import type { ProviderManager } from '../../../providers/provider-manager.ts'

const SHOWN_OF_ERRORS = 200

type Dependencies = {
  programs: Pick<LocalPrograms, 'findWithLoginShell'>
  cliProcesses: Pick<CliProcesses, 'start'>
  providerManager: Pick<ProviderManager, 'getApiKeyForType'>
}

export class LocalCliRunner {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** What the program finds beyond the environment of the app: the user's key, or none where somebody is signed in to it. */
  buildLocalCliEnv(adapterType: AgentAdapterType, agent: { agentId: string; agentName: string }): NodeJS.ProcessEnv {
    const { providerManager } = this.#dependencies
    const identity = { TARVIO_AGENT_ID: agent.agentId, TARVIO_AGENT_NAME: agent.agentName }
    switch (adapterType) {
      case 'claude_local':
        return {
          ...identity,
          ...WITHOUT_HISTORY,
          ANTHROPIC_API_KEY: providerManager.getApiKeyForType('anthropic') || undefined,
        }
      case 'codex_local': {
        const key = providerManager.getApiKeyForType('openai') || undefined
        return { ...identity, OPENAI_API_KEY: key, CODEX_API_KEY: key } // newer versions read only the second
      }
      default:
        return identity
    }
  }

  /** Answers all that the program has printed. Fails with a sentence that may be logged. */
  async spawnCliWithInput(
    command: string,
    args: string[],
    input: string,
    signal: AbortSignal,
    environment: NodeJS.ProcessEnv,
  ): Promise<string> {
    const { programs, cliProcesses } = this.#dependencies
    const program = signal.aborted ? null : await programs.findWithLoginShell(command)
    if (signal.aborted) throw new ClassifierCliError(`${command}: aborted before spawn`)
    if (!program) throw new ClassifierCliError(`${command}: spawn error: the program was not found`)

    let output = ''
    const child = cliProcesses.start(
      'one-shot',
      { program, args, folder: process.cwd(), environment },
      {
        onLine: () => {},
        onOutput: (stream, text) => {
          if (stream === 'stdout') output += text
        },
      },
    )
    const stop = () => child.stop()
    signal.addEventListener('abort', stop)
    child.write(input)
    child.endInput()
    const { exitCode, startFailure, errorText } = await child.ended
    signal.removeEventListener('abort', stop)

    if (signal.aborted) throw new ClassifierCliError(`${command}: aborted (timeout or external abort)`)
    if (startFailure) throw new ClassifierCliError(`${command}: spawn error: ${startFailure}`)
    if (exitCode === 0) return output
    const errors = errorText.trim().slice(-SHOWN_OF_ERRORS)
    throw new ClassifierCliError(`${command}: exit ${exitCode}${errors && ` — ${errors}`}`)
  }
}
