/**
 * What programs beside the app, such as the tools of the coding CLIs, may call in this process: one record of parameters, one
 * record as the answer.
 */
import type { BridgeMethod } from './bridge-method.ts'

export class LocalMethods {
  readonly #methods = new Map<string, BridgeMethod>()

  /** In place of an earlier one of that name. */
  registerLocalMethod(name: string, method: BridgeMethod): void {
    this.#methods.set(name, method)
  }

  listNames(): string[] {
    return [...this.#methods.keys()]
  }

  async invokeLocalMethod(
    name: string,
    params: Record<string, unknown> = {},
    gone?: AbortSignal,
  ): Promise<Record<string, unknown>> {
    const method = this.#methods.get(name)
    if (!method) throw new Error(`unknown local method: ${name}`)
    return method(params, gone)
  }
}
