export type DesktopServiceRequests = {
  /** Answers whether the default browser got the address. */
  'tarvio:open-external': (url: string) => boolean
}
