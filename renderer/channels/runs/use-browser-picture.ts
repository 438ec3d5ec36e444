/*
 * Keeps one picture for a browser run and fills it from two sources. While the run is active and
 * unfolded, frames of the live browser replace it one after another; where there is no picture
 * yet, a stored screenshot fills the gap. Each effect has its own `isWanted` flag, which its
 * cleanup lowers, so that late answers change nothing.
 */
import { useEffect, useState } from 'react'
import { settle } from '../../../window-bridge/result.ts'
import type { BrowserCard } from '../chat-store.ts'

const FRAME_WIDTH = 900

/** What the agent's browser shows, or showed last, as an address for a picture. */
export function useBrowserPicture(card: BrowserCard): string | null {
  const { agentId, runId, latestScreenshotFile: file } = card
  const isActive = card.status === 'active'
  const isLive = isActive && !card.collapsed
  const [picture, setPicture] = useState<string | null>(null)
  // The second effect depends on this and not on the picture, so that it doesn't run again with
  // each frame.
  const hasPicture = picture !== null
  useEffect(() => {
    if (!isLive) return
    let isWanted = true
    const show = (frame: unknown) => {
      if (isWanted && typeof frame === 'string' && frame) setPicture(frame)
    }
    void settle(tarvio.embeddedBrowserGetFrame(agentId, FRAME_WIDTH)).then((frame) => frame.ok && show(frame.value))
    const leave = tarvio.onEmbeddedBrowserFrame(agentId, show)
    return () => {
      isWanted = false
      leave()
    }
  }, [isLive, agentId])
  useEffect(() => {
    // An active run that names no file has nothing to load yet. A finished one goes on without a
    // name, and `loadScreenshot` looks it up.
    if (hasPicture || (!file && isActive)) return
    let isWanted = true
    void loadScreenshot(agentId, runId, file).then((screenshot) => {
      // A live frame may have come while the file was loading; it is newer and stays.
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
    // Searches from the end and skips entries without a file. A failed call or a run without
    // pictures gives `null`, and nothing is loaded.
    name = run.ok ? (run.value?.findLast(({ screenshotFile }) => screenshotFile)?.screenshotFile ?? null) : null
  }
  if (!name) return null
  const screenshot = await settle(tarvio.browserRecordingGetScreenshot(agentId, name))
  return screenshot.ok ? screenshot.value : null
}
