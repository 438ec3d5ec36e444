/** What an agent's embedded browser shows, as the data address of a JPEG picture. */
export type BrowserFrame = { agentId: string; dataUrl: string }

export type BrowserPushes = {
  'tarvio:eb-frame-update': [frame: BrowserFrame]
}
