import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findBrowserExecutable } from './browser-executable.ts'

const edge = '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge'
const cases: [
  rule: string,
  environment: Record<string, string>,
  platform: NodeJS.Platform,
  installed: string[],
  found: string | null,
][] = [
  ['the first of the usual browsers', {}, 'darwin', [edge, edge.replaceAll('Microsoft Edge', 'Chromium')], edge],
  ['none', {}, 'darwin', ['/usr/bin/chromium'], null],
  [
    'one from the search path',
    { PATH: 'bin:/snap/bin' },
    'linux',
    ['/snap/bin/chromium', 'bin/chromium'],
    '/snap/bin/chromium',
  ],
  ['the one that the user names', { CHROME_PATH: '/opt/chrome' }, 'linux', ['/usr/bin/chromium'], '/opt/chrome'],
]
for (const [rule, environment, platform, installed, found] of cases) {
  test(`the browser for desktop tasks: ${rule}`, () => {
    assert.equal(
      findBrowserExecutable(environment, platform, (path) => installed.includes(String(path))),
      found,
    )
  })
}
