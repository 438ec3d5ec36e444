/** Reads the arguments of a tool as what they are meant to be, whatever the model has written. */

export function textOf(value: unknown): string {
  return String(value ?? '')
}

export function positiveNumberOf(value: unknown, otherwise: number): number {
  const number = Number(value)
  return number > 0 ? number : otherwise
}
