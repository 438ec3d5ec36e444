/**
 * For the address of another program, such as a phone or a video call, the browser would show a question that nobody sees here,
 * and from then on every click into the page would be lost.
 */
const PAGE_PROTOCOLS = 'https?|file|about|blob|data|view-source|chrome(?:-[a-z]+)?'

export function canBePage(url: string): boolean {
  const { protocol = '' } = URL.parse(url) ?? {}
  return new RegExp(`^(?:${PAGE_PROTOCOLS}):$`).test(protocol)
}

/** Runs in every page before its own scripts. */
export const KEEP_PROGRAMS_CLOSED_SCRIPT = `globalThis.navigation?.addEventListener('navigate', (event) => {
  const { protocol } = new URL(event.destination.url)
  if (!/^(?:${PAGE_PROTOCOLS}|javascript|mailto):$/.test(protocol)) event.preventDefault()
})`
