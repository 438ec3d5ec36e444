/**
 * Runs a script of the project with the project's own Node, after installing its packages where they are missing or out of
 * date: `node scripts/with-packages.mjs scripts/start.ts [arguments]`. This file must run on the machine's own Node.
 */
import { spawn } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { endWithChild } from './end-with-child.mjs'

const projectFolder = fileURLToPath(new URL('..', import.meta.url))
process.chdir(projectFolder)

const [script = '', ...args] = process.argv.slice(2)
const installed = readPackages('node_modules/.package-lock.json')
// Somebody who only starts the app is spared the tools of its developers, a sixth of the download.
const forDevelopers = script !== 'scripts/start.ts' || Object.values(installed).some(({ dev }) => dev)
const needed = Object.entries(readPackages('package-lock.json')).filter(
  // Packages for other systems are optional, and not installed here.
  ([path, { dev, optional, devOptional }]) => path && !optional && (forDevelopers || !(dev || devOptional)),
)
if (needed.some(([path, { version }]) => installed[path]?.version !== version)) await installPackages()

const projectNode = `node_modules/node/bin/node${process.platform === 'win32' ? '.exe' : ''}`
// Where the user has chosen other certificates for all their Node programs, it refuses to start with both.
const certificates = process.env.NODE_OPTIONS?.includes('--use-openssl-ca') ? [] : ['--use-system-ca']
const child = spawn(projectNode, [...certificates, script, ...args], {
  stdio: 'inherit',
  env: { ...process.env, NODE_COMPILE_CACHE: `${projectFolder}build/node-cache` }, // see main/index.js
})
endWithChild(child)

async function installPackages() {
  const omitted = forDevelopers ? [] : ['--omit=dev']
  const install = spawn('npm', ['ci', ...omitted, '--no-audit', '--no-fund', '--no-progress', '--loglevel=error'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
    // These packages would otherwise download programs of their own while installing, which fails behind many networks.
    env: { ...process.env, ELECTRON_SKIP_BINARY_DOWNLOAD: '1', ONNXRUNTIME_NODE_INSTALL: 'skip' },
  })
  const stopCounting = countArrivingPackages()
  const status = await new Promise((resolve) => install.on('error', resolve).on('close', resolve))
  stopCounting()
  if (status !== 0) {
    console.error('The packages could not be installed; npm says above why.')
    process.exit(1)
  }
  // This package comes with its programs for all systems, 70 MB and more for each.
  for (const system of ['darwin', 'linux', 'win32'].filter((name) => name !== process.platform)) {
    rmSync(`node_modules/onnxruntime-node/bin/napi-v6/${system}`, { recursive: true, force: true })
  }
}

/** The first time takes minutes on an ordinary line, and npm says nothing until it is done. */
function countArrivingPackages() {
  const text = 'Installing packages (the first time about 260 MB)…'
  if (!process.stdout.isTTY) {
    console.log(text)
    return () => {}
  }
  const timer = setInterval(() => {
    const arrived = needed.filter(([path]) => existsSync(`${path}/package.json`)).length
    const last = arrived === needed.length ? 'are there, the largest are still on their way ' : ''
    process.stdout.write(`\r${text} ${arrived} of ${needed.length} ${last}`)
  }, 500)
  return () => {
    clearInterval(timer)
    process.stdout.write('\n')
  }
}

/**
 * npm notes in node_modules, too, what it has installed.
 * @returns {Record<string, { version?: string, dev?: boolean, optional?: boolean, devOptional?: boolean }>}
 */
function readPackages(/** @type {string} */ lockFile) {
  try {
    return JSON.parse(readFileSync(lockFile, 'utf8')).packages
  } catch {
    return {}
  }
}
