/**
 * Runs a script of the project with the project's own Node, after installing its packages where they are missing or out of
 * date: `node scripts/with-packages.mjs scripts/start.ts [arguments]`. This file alone must run on the machine's own Node.
 */
import { spawn, spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const projectFolder = fileURLToPath(new URL('..', import.meta.url))
process.chdir(projectFolder)

if (!packagesAreInstalled()) {
  console.log('Installing packages…')
  const install = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
    // These packages would otherwise download programs of their own while installing, which fails behind many networks.
    env: { ...process.env, ELECTRON_SKIP_BINARY_DOWNLOAD: '1', ONNXRUNTIME_NODE_INSTALL: 'skip' },
  })
  if (install.status !== 0) {
    console.error('The packages could not be installed; npm says above why.')
    process.exit(1)
  }
}

const [script = '', ...args] = process.argv.slice(2)
const projectNode = `node_modules/node/bin/node${process.platform === 'win32' ? '.exe' : ''}`
const child = spawn(projectNode, ['--use-system-ca', script, ...args], {
  stdio: 'inherit',
  env: { ...process.env, NODE_COMPILE_CACHE: `${projectFolder}build/node-cache` }, // see main/index.js
})
// A Ctrl-C reaches the child by itself; a termination is passed on. Either way this process ends with its child.
process.on('SIGINT', () => {})
process.on('SIGTERM', () => child.kill('SIGTERM'))
child.on('exit', (code) => process.exit(code ?? 1))

/** npm notes in node_modules what it has installed; packages for other systems are missing there. */
function packagesAreInstalled() {
  const installed = readPackages('node_modules/.package-lock.json')
  return Object.entries(readPackages('package-lock.json')).every(
    ([path, { version, optional }]) => path === '' || optional || installed[path]?.version === version,
  )
}

/** @returns {Record<string, { version?: string, optional?: boolean }>} */
function readPackages(/** @type {string} */ lockFile) {
  try {
    return JSON.parse(readFileSync(lockFile, 'utf8')).packages
  } catch {
    return {}
  }
}
