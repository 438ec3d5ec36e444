import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'
import { getColors } from '../../renderer/state/design-tokens.ts'
import { cssVariables } from '../../renderer/state/theme-store.ts'

type Theme = 'light' | 'dark'

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/**
 * Fails where people who see little, or use no mouse, meet a critical or serious obstacle on a page as it stands now. Each
 * page of the app is looked at once, by the test that leads there, and in both themes if it has them.
 */
export async function expectAccessible(page: Page, themes: readonly Theme[] = ['light', 'dark']) {
  await page.evaluate(AXE)
  for (const theme of themes) {
    await showIn(page, theme)
    const found = "axe.run(document, { iframes: false, resultTypes: ['violations'] })"
    const { violations } = await page.evaluate<AxeResults>(found)
    const obstacles = violations
      .filter(({ impact }) => impact === 'critical' || impact === 'serious')
      .flatMap(({ nodes }) => nodes.map(({ html, failureSummary }) => `${html}\n${failureSummary}`))
    assert.equal(obstacles.join('\n\n'), '', `in the ${theme} theme`)
  }
}

/** Resolves when all has the colours of the theme. */
async function showIn(page: Page, theme: Theme) {
  const variables = JSON.stringify(cssVariables(getColors(theme === 'dark')))
  await page.evaluate(`{
    const { classList, style } = document.documentElement
    classList.remove('light', 'dark')
    classList.add('${theme}')
    for (const [name, value] of Object.entries(${variables})) style.setProperty(name, value)
    const changes = document.getAnimations().filter((animation) => animation instanceof CSSTransition)
    Promise.allSettled(changes.map(({ finished }) => finished)).then(() => {})
  }`)
}
