import type { AppWindow } from '../../desktop/desktop-shell.ts'

/** What is pushed to a page before that is lost. */
export function whenLoaded(window: AppWindow, run: () => void): void {
  if (window.loaded) run()
  else {
    const off = window.on('loaded', () => {
      off()
      run()
    })
  }
}
