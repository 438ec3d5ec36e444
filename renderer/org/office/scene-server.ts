/** Whether the program runs that draws the office. It may start later than the page, and end before it. */
import { create } from 'zustand'
import { ROOMLET_BASE } from './scene-messages.ts'

const CHECK_TIMEOUT_MS = 3_000

type SceneServer = {
  status: 'unknown' | 'online' | 'offline'
  checking: boolean
  /** Counts how often the frame was loaded anew. */
  loads: number
  check(): Promise<void>
  reload(): Promise<void>
  /** The frame has loaded something: the scene, or the browser's page about an error. */
  frameLoaded(): void
}

/** Another user's page at its address would be told what the agents do. */
export function createSceneServer(request: typeof fetch, isForeign: () => Promise<boolean>) {
  let showsScene = true

  return create<SceneServer>((set, get) => {
    async function check(mustLoad: boolean) {
      set({ checking: true })
      const isOnline = await isRunning(request, isForeign)
      const { status, loads } = get()
      if (!isOnline && status === 'unknown') showsScene = false
      const loadsAnew = mustLoad || (isOnline && !showsScene)
      if (isOnline) showsScene = true
      set({ checking: false, status: isOnline ? 'online' : 'offline', loads: loadsAnew ? loads + 1 : loads })
    }
    return {
      status: 'unknown',
      checking: false,
      loads: 0,
      check: () => check(false),
      reload: () => check(true),
      frameLoaded() {
        if (get().status === 'offline') showsScene = false
      },
    }
  })
}

async function isRunning(request: typeof fetch, isForeign: () => Promise<boolean>): Promise<boolean> {
  try {
    if (await isForeign()) return false
    const answer = await request(ROOMLET_BASE, { signal: AbortSignal.timeout(CHECK_TIMEOUT_MS) })
    void answer.body?.cancel()
    return answer.ok
  } catch {
    return false
  }
}
