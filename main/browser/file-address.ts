/** A browser itself keeps pages of the web from files; only others could lead there, such as a page that is a file. */
export function canLeadToFiles(url: string): boolean {
  return !/^(?:https?:\/\/|about:blank$)/i.test(url)
}

/** The address of a file as a browser asks for it, also for its source; null for what is no file. */
export function fileAddressOf(url: string): string | null {
  const written = URL.parse(url)?.href ?? '' // without the line breaks that a browser passes over
  const address = URL.parse(written.replace(/^(?:view-source:)+/, ''))
  if (address?.protocol !== 'file:') return null
  address.hash = ''
  return address.href.replace(/\/$/, '') // a folder may have it or not
}
