/** The site of an address. A text that is no address stays as it is. */
export function hostnameOf(url: string): string {
  return URL.parse(url)?.hostname.replace(/^www\./, '') ?? url
}
