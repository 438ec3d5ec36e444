/** Makes what the app needs to start: a browser to show its windows in, and its built pages. Quick when both are there. */
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { findInstalledBrowser } from '../desktop/chromium/installed-browser.ts'
import { buildWhatChanged } from './builds.ts'

export function setUp() {
  if (!findInstalledBrowser()) installBrowser()
  buildWhatChanged()
}

/** Without the fonts, most emoji are empty boxes. */
const BROWSER_PACKAGES = [
  isSystem(/^ID=ubuntu$/m) ? 'chromium-browser' : 'chromium',
  'xdg-utils',
  'fonts-noto-color-emoji',
]

function installBrowser() {
  if (!canInstall()) {
    console.error(
      'Tarvio shows its windows with Chromium or Google Chrome. Please install one of them, or name it in CHROME_PATH.' +
        (isDebian() ? `\nOn this system: sudo apt-get install ${BROWSER_PACKAGES[0]}` : ''),
    )
    process.exit(1)
  }
  console.log('Installing Chromium…')
  install(BROWSER_PACKAGES)
}

/** The packages of a desktop that the tests can start for themselves, each with a file by which it is known. */
const DESKTOP_PACKAGES = {
  xvfb: '/usr/bin/Xvfb',
  openbox: '/usr/bin/openbox',
  dbus: '/usr/bin/dbus-daemon',
  'at-spi2-core': '/usr/share/dbus-1/services/org.a11y.Bus.service',
  mousepad: '/usr/bin/mousepad',
  zenity: '/usr/bin/zenity',
  xterm: '/usr/bin/xterm',
}

export function setUpTestDesktop() {
  if (process.platform !== 'linux') return
  const missing = Object.entries(DESKTOP_PACKAGES).flatMap(([name, file]) => (existsSync(file) ? [] : [name]))
  if (!missing.length) return
  if (!canInstall()) {
    console.error(`The tests start a desktop of their own. Please install ${missing.join(', ')}.`)
    process.exit(1)
  }
  console.log(`Installing ${missing.join(', ')}…`)
  install(missing)
}

function install(packages: string[]) {
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  for (const args of [['update'], ['install', '--yes', '--no-install-recommends', ...packages]]) {
    const step = spawnSync('apt-get', ['--quiet=2', ...args], { stdio: 'inherit', env: environment })
    if (step.status !== 0) {
      console.error(`${packages.join(', ')} could not be installed; apt-get says above why.`)
      process.exit(1)
    }
  }
}

function canInstall(): boolean {
  return isDebian() && process.getuid?.() === 0
}

function isDebian(): boolean {
  return isSystem(/^ID(_LIKE)?=.*debian/m)
}

function isSystem(words: RegExp): boolean {
  const release = '/etc/os-release'
  return existsSync(release) && words.test(readFileSync(release, 'utf8'))
}
