import { readFileSync, writeFileSync } from 'node:fs'
import { errorMessage } from '../../window-bridge/result.ts'

/** That of the dark theme, which is the app's first one. */
const FIRST_GROUND = '#1a1a18'
const COLOR = /^#[0-9a-f]{6}$/i

/**
 * The colour behind pages that are made for a transparent window. It outlasts the app, since a window opens long before its
 * page can tell the theme: it would be dark for a moment at every start of somebody who likes it light.
 */
export class WindowGround {
  readonly #locateFile: () => string
  #color: string | null = null

  constructor(locateFile: () => string) {
    this.#locateFile = locateFile
  }

  /** Colours are "#rrggbb" or, with their opacity, "#rrggbbaa". */
  behind(background: string): string {
    if (!isTransparent(background)) return background
    this.#color ??= this.#read()
    return this.#color
  }

  /** Takes what a page tells of its theme. */
  keep(color: unknown) {
    if (typeof color !== 'string' || !COLOR.test(color) || color === this.#color) return
    this.#color = color
    try {
      writeFileSync(this.#locateFile(), color)
    } catch (error) {
      console.error(`[window] the colour of the theme is not kept: ${errorMessage(error)}`)
    }
  }

  #read(): string {
    try {
      const color = readFileSync(this.#locateFile(), 'utf8')
      return COLOR.test(color) ? color : FIRST_GROUND
    } catch {
      return FIRST_GROUND // no page has told of its theme yet
    }
  }
}

export function isTransparent(color: string): boolean {
  return color.length === 9 && color.endsWith('00')
}
