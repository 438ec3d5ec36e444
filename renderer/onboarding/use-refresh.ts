import { useEffect } from 'react'
import { useOnboardingController } from '../stores.ts'

/** Reads anew, while a screen is shown, what changes outside the app. */
export function useRefresh(everyMs: number) {
  const refresh = useOnboardingController((controller) => controller.refresh)
  useEffect(() => {
    let isShown = true
    async function refreshAgain() {
      await refresh()
      if (isShown) timer = setTimeout(refreshAgain, everyMs) // after the answer, or slow ones would pile up
    }
    let timer = setTimeout(refreshAgain, everyMs)
    return () => {
      isShown = false
      clearTimeout(timer)
    }
  }, [refresh, everyMs])
}
