import { useEffect, useState } from 'react'
import type { BrowserActivityUpdate } from '../../window-bridge/browser.ts'
import { settle } from '../../window-bridge/result.ts'
import { followPage } from './follow-page.ts'

/** What the browser of a run shows, or showed last, as an address for a picture. Only a newer picture takes its place. */
export function useBrowserPicture(run: BrowserActivityUpdate, isWatched: boolean, width: number): string | null {
  const { agentId, runId, latestScreenshotFile: file } = run
  const isActive = run.status === 'active'
  const isLive = isActive && isWatched
  const [picture, setPicture] = useState<string | null>(null)
  const hasPicture = picture !== null
  useEffect(() => (isLive ? followPage(agentId, width, setPicture) : undefined), [isLive, agentId, width])
  useEffect(() => {
    if (hasPicture || (!file && isActive)) return
    let isWanted = true
    void loadScreenshot(agentId, runId, file).then((screenshot) => {
      if (isWanted && screenshot) setPicture((shown) => shown ?? screenshot)
    })
    return () => {
      isWanted = false
    }
  }, [hasPicture, isActive, agentId, runId, file])
  return picture
}

/** The last one of the run where none is named. */
async function loadScreenshot(agentId: string, runId: string, file: string | null): Promise<string | null> {
  let name = file
  if (!name) {
    const run = await settle(tarvio.browserRecordingGetRun(agentId, runId))
    name = run.ok ? (run.value?.findLast(({ screenshotFile }) => screenshotFile)?.screenshotFile ?? null) : null
  }
  if (!name) return null
  const screenshot = await settle(tarvio.browserRecordingGetScreenshot(agentId, name))
  return screenshot.ok ? screenshot.value : null
}
