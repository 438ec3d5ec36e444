/** Runs on an element: what it shows, if it is one part of a date or time, such as the month. null for any other. */
export const DATE_PART_SCRIPT = `function () {
  if (!this.getAttribute?.('pseudo')?.startsWith('-webkit-datetime-edit-')) return null
  const [min, max] = ['min', 'max'].map((end) => Number(this.getAttribute('aria-value' + end)))
  return { shown: this.textContent, min, max }
}`
export type DatePart = { shown: string; min: number; max: number }
