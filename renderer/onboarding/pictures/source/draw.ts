/**
 * Draws the pictures of the wizard from `pictures.html`. Run it after a change there. They are kept as PNG files, so that
 * they look the same with whatever fonts a computer has.
 */
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium } from 'playwright-core'
import { lightColors } from '../../../state/design-tokens.ts'
import { cssVariables } from '../../../state/theme-store.ts'

const SOURCE = join(import.meta.dirname, 'pictures.html')
const TARGET = join(import.meta.dirname, '..')

const browser = await chromium.launch({ executablePath: process.env.CHROME_PATH ?? '/usr/bin/chromium' })
try {
  const page = await browser.newPage({ deviceScaleFactor: 2 })
  await page.goto(pathToFileURL(SOURCE).href)
  const colors = Object.entries(cssVariables(lightColors)).map(([name, value]) => `${name}: ${value}`)
  await page.addStyleTag({ content: `:root { ${colors.join('; ')} }` })
  for (const picture of await page.locator('figure').all()) {
    const name = await picture.getAttribute('id')
    await picture.screenshot({ path: join(TARGET, `${name}.png`), omitBackground: true })
  }
} finally {
  await browser.close()
}
