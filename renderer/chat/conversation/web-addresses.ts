/** A public service that has the icons of web sites. A build may name another one. */
const ICON_SERVICE = import.meta.env?.VITE_FAVICON_SERVICE ?? 'https://www.google.com'

/** Where a site's icon is; empty for what is no address. */
export function getFaviconUrl(url: string): string {
  if (!URL.canParse(url)) return ''
  return `${ICON_SERVICE}/s2/favicons?${new URLSearchParams({ domain: new URL(url).hostname, sz: '32' })}`
}
