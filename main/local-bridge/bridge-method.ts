/**
 * Agents that run in a program of their own reach the app through named methods: one record of parameters, one record as the
 * answer. What comes in was written by a model, so a parameter counts only when it is of the right type.
 */
import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord, isText } from '../../window-bridge/shapes.ts'

export type BridgeAnswer = Record<string, unknown>
/** `gone` fires when the caller no longer waits for the answer. */
export type BridgeMethod = (params: unknown, gone?: AbortSignal) => Promise<BridgeAnswer>

export const refuse = (error: string, reason?: string): BridgeAnswer => ({
  ok: false,
  ...(reason && { reason }),
  error,
})

/** Nothing that fails inside reaches the caller as an exception. */
export function bridgeMethod(
  run: (params: Parameters) => BridgeAnswer | Promise<BridgeAnswer>,
  describeFailure: (error: string) => BridgeAnswer = refuse,
): BridgeMethod {
  return async (params) => {
    try {
      return await run(new Parameters(params))
    } catch (error) {
      return describeFailure(errorMessage(error))
    }
  }
}

export class Parameters {
  readonly #values: Record<string, unknown>

  constructor(values: unknown) {
    this.#values = isRecord(values) ? values : {}
  }

  /** Empty when it is missing. */
  text(name: string): string {
    const value = this.#values[name]
    return isText(value) ? value : ''
  }

  /** Also tells an empty text from none. */
  isText(name: string): boolean {
    return isText(this.#values[name])
  }

  number(name: string): number | undefined {
    const value = this.#values[name]
    return Number.isFinite(value) ? (value as number) : undefined
  }

  wholeNumber(name: string, smallest: number, largest: number): number | undefined {
    const value = this.number(name)
    return value === undefined ? undefined : Math.min(Math.max(Math.floor(value), smallest), largest)
  }

  texts(name: string): string[] {
    const value = this.#values[name]
    return Array.isArray(value) ? value.filter((item) => isText(item) && item !== '') : []
  }
}
