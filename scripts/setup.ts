/** Makes what the app needs to start: a browser to show its windows in, and its built pages. Quick when both are there. */
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { findInstalledBrowser } from '../desktop/chromium/installed-browser.ts'
import { buildPagesIfChanged } from './build-pages.ts'

export function setUp() {
  if (!findInstalledBrowser()) installBrowser()
  buildPagesIfChanged()
}

/** Without the fonts, most emoji are empty boxes. */
const PACKAGES = ['chromium', 'xdg-utils', 'fonts-noto-color-emoji']

function installBrowser() {
  if (!isDebian() || process.getuid?.() !== 0) {
    console.error(
      'Tarvio shows its windows with Chromium or Google Chrome. Please install one of them, or name it in CHROME_PATH.' +
        (isDebian() ? '\nOn this system: sudo apt-get install chromium' : ''),
    )
    process.exit(1)
  }
  console.log('Installing Chromium…')
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  for (const args of [['update'], ['install', '--yes', '--no-install-recommends', ...PACKAGES]]) {
    const step = spawnSync('apt-get', ['--quiet=2', ...args], { stdio: 'inherit', env: environment })
    if (step.status !== 0) {
      console.error('Chromium could not be installed; apt-get says above why.')
      process.exit(1)
    }
  }
}

function isDebian(): boolean {
  const release = '/etc/os-release'
  return existsSync(release) && /^ID(_LIKE)?=.*debian/m.test(readFileSync(release, 'utf8'))
}
