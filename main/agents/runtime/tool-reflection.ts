/**
 * A tool that throws does not end an agent's turn: the model is told what went wrong and thinks again. After the third failure
 * of a tool within a run it is told to go another way.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import { NOOP_SPAN, recordToolRetryEvent, type TraceSpan } from './tracing/trace-span.ts'

const MAX_ATTEMPTS = 3

type FailedCall = { content: { type: 'text'; text: string }[]; details: object; isError: true }

/** What is asked of a tool here; the agent loop knows more about it. */
type WrappedTool<Arguments extends unknown[], Answer> = {
  name: string
  execute(...args: Arguments): Promise<Answer>
}

export class ToolReflection {
  readonly #failures = new Map<string, number>()
  #runSpan = NOOP_SPAN

  /** For the start of a run. */
  resetRunState(): void {
    this.#failures.clear()
    this.#runSpan = NOOP_SPAN
  }

  /** The trace of the run in progress. */
  setRunSpan(span: TraceSpan): void {
    this.#runSpan = span
  }

  /** Only what is thrown counts as a failure, not an answer that speaks of one. */
  wrap<Arguments extends unknown[], Answer, Tool extends WrappedTool<Arguments, Answer>>(
    tool: Tool & WrappedTool<Arguments, Answer>,
  ): Omit<Tool, 'execute'> & WrappedTool<Arguments, Answer | FailedCall> {
    const execute = async (...args: Arguments) => {
      try {
        return await tool.execute(...args)
      } catch (error) {
        return this.#reflect(tool.name, errorMessage(error))
      }
    }
    return { ...tool, execute }
  }

  #reflect(name: string, message: string): FailedCall {
    const attempt = (this.#failures.get(name) ?? 0) + 1
    this.#failures.set(name, attempt)
    recordToolRetryEvent(this.#runSpan, name, attempt, MAX_ATTEMPTS, message)
    const text =
      attempt < MAX_ATTEMPTS
        ? `Tool '${name}' failed: ${message}. Attempt ${attempt}/${MAX_ATTEMPTS}. Reflect on what went wrong and try again with corrected parameters.`
        : `Tool '${name}' failed after ${MAX_ATTEMPTS} attempts: ${message}. Move on to an alternative approach.`
    return { content: [{ type: 'text', text }], details: {}, isError: true }
  }
}
