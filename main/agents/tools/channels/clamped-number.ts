/** A whole number between two others, whatever a model asks for. */
export function clampedNumberOf(value: unknown, { usual, min, max }: { usual: number; min: number; max: number }) {
  const number = typeof value === 'number' && Number.isFinite(value) ? Math.floor(value) : usual
  return Math.min(Math.max(number, min), max)
}
