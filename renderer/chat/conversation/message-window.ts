/** A long conversation costs no more than its newest messages, until the user asks for more. */
export const INITIAL_RENDER_CAP = 100
export const PAGE_SIZE = 100

/** `hidden` is the place of the first message that is shown. */
export function messageWindow(total: number, pages: number) {
  const hidden = Math.max(0, total - INITIAL_RENDER_CAP - pages * PAGE_SIZE)
  return { hidden, next: Math.min(PAGE_SIZE, hidden) }
}
