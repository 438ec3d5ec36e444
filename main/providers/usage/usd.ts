/**
 * Amounts of money are rounded to a trillionth of a dollar after each step. Sums of fractions drift otherwise: ten calls of
 * ten cents would stay below a limit of one dollar.
 */
const STEPS_PER_DOLLAR = 1e12

export function roundUsd(amount: number): number {
  return Math.round(amount * STEPS_PER_DOLLAR) / STEPS_PER_DOLLAR
}

export function addUsd(one: number, other: number): number {
  return roundUsd(one + other)
}
