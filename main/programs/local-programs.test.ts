import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { after, afterEach, beforeEach, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { goThroughProxy } from '../../desktop/user-proxy.ts'
import { LocalPrograms } from './local-programs.ts'

let folder: string
let programs: LocalPrograms
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-programs-'))
  const environment = { PATH: `${join(folder, 'path')}:/usr/bin:/bin`, HOME: folder }
  programs = new LocalPrograms({ homeFolder: folder, environment, log: () => {} })
})
afterEach(() => {
  programs.close()
  rmSync(folder, { recursive: true })
})

function addProgram(path: string, script = '', mode = 0o755): string {
  const file = join(folder, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, `#!/bin/sh\n${script}\n`)
  chmodSync(file, mode)
  return file
}

test("a program is found where its installer puts it, then in PATH, then in the terminal's PATH", async () => {
  for (const file of ['.bash_profile', '.zprofile']) {
    writeFileSync(join(folder, file), 'echo "Welcome back"; export PATH="$HOME/version manager:$PATH"\n')
  }
  assert.equal(await programs.findWithLoginShell('tarvio-tool'), null)
  const inTerminal = addProgram('version manager/tarvio-tool')
  assert.equal(programs.find('tarvio-tool'), null)
  assert.equal(await programs.findWithLoginShell('tarvio-tool'), inTerminal)

  const inPath = addProgram('path/claude')
  addProgram('.local/bin/claude', '', 0o644) // not a program
  assert.equal(programs.find('claude'), inPath)
  chmodSync(join(folder, '.local/bin/claude'), 0o755)
  assert.equal(programs.find('claude'), join(folder, '.local/bin/claude'))
})

test("an app that the desktop has opened takes over the PATH and the proxy of the user's own shell", async () => {
  const SHELL = addProgram(
    'fish',
    'echo Hello; PATH="/of/fish:$PATH"; export https_proxy=http://of.fish CURL_CA_BUNDLE=/of/fish.pem; eval "$2"; echo Bye',
  )
  after(() => goThroughProxy({}))
  const environment: NodeJS.ProcessEnv = { PATH: '/usr/bin:/bin', HOME: folder, SHELL }
  const started = new LocalPrograms({ homeFolder: folder, environment, log: () => {} })
  started.takeSettingsOfTerminal()
  assert.ok(await started.findWithLoginShell('sh')) // a program that is started now gets them, too
  assert.equal(environment.PATH, '/of/fish:/usr/bin:/bin')
  assert.equal(environment.https_proxy, 'http://of.fish')
  assert.equal(environment.CURL_CA_BUNDLE, '/of/fish.pem')
})

test('an app that the desktop has opened goes through the proxy that the user has set for the desktop, as long as it is there', async () => {
  const listed = [
    " ignore-hosts ['localhost', '*.example.com']",
    " mode 'manual'",
    ".http host 'of.gnome'",
    '.http port 3128',
    ".https host ''",
    '.https port 0',
  ]
  const off = join(folder, 'off')
  const list = listed.map((setting) => `echo "org.gnome.system.proxy${setting}"`).join('; ')
  const monitor = `until [ -e '${off}' ]; do sleep 0.05; done; echo "mode: 'none'"`
  addProgram('path/gsettings', `if [ "$1" = monitor ]; then ${monitor}; elif ! [ -e '${off}' ]; then ${list}; fi`)
  after(() => goThroughProxy({}))
  const environment: NodeJS.ProcessEnv = {
    PATH: `${join(folder, 'path')}:/usr/bin:/bin`,
    HOME: folder,
    SHELL: addProgram('fish', 'eval "$2"'),
    XDG_CURRENT_DESKTOP: 'ubuntu:GNOME',
  }
  const proxies: unknown[] = []
  const onProxyChange = () => proxies.push(environment.http_proxy)
  const started = new LocalPrograms({ homeFolder: folder, environment, onProxyChange, log: () => {} })
  after(() => started.close())
  await started.takeSettingsOfTerminal()
  assert.partialDeepStrictEqual(environment, {
    http_proxy: 'http://of.gnome:3128',
    https_proxy: 'http://of.gnome:3128',
    no_proxy: 'localhost,*.example.com,localhost,127.0.0.1,::1,[::1]',
  })
  writeFileSync(off, '')
  while (environment.http_proxy) await wait(20)
  assert.deepEqual(proxies, ['http://of.gnome:3128', undefined])
})

test('a proxy of the desktop that a terminal has handed on goes with it, and one of the user stays', async () => {
  const off = join(folder, 'left')
  const list = (mode: string) =>
    `echo "org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host 'of.gnome'
org.gnome.system.proxy.http port 3128"`
  const monitor = `until [ -e '${off}' ]; do sleep 0.05; done; echo "mode: 'none'"`
  addProgram(
    'path/gsettings',
    `if [ "$1" = monitor ]; then ${monitor}; elif [ -e '${off}' ]; then ${list('none')}; else ${list('manual')}; fi`,
  )
  after(() => goThroughProxy({}))
  const start = async (http_proxy: string) => {
    const PATH = `${join(folder, 'path')}:/usr/bin:/bin`
    const environment: NodeJS.ProcessEnv = { PATH, TERM: 'xterm', XDG_CURRENT_DESKTOP: 'GNOME', http_proxy }
    const started = new LocalPrograms({ homeFolder: folder, environment, log: () => {} })
    after(() => started.close())
    await started.takeSettingsOfTerminal()
    assert.equal(environment.http_proxy, http_proxy)
    return environment
  }
  const own = await start('http://of.ada:3128/')
  const handedOn = await start('http://ada:secret@of.gnome:3128/')
  writeFileSync(off, '')
  while (handedOn.http_proxy) await wait(20)
  assert.equal(own.http_proxy, 'http://of.ada:3128/')
})

test('a script finds the interpreter that lies beside it', async () => {
  addProgram('versions/interpreter', 'echo "ran $1"')
  const script = addProgram('versions/tool')
  writeFileSync(script, '#!/usr/bin/env interpreter\n')
  assert.deepEqual(await programs.run(script, [], 5_000), { ok: true, output: `ran ${script}\n` })
})

test('a failed program says why; one that cannot be started is told apart', async () => {
  const failing = addProgram('failing', 'echo half; echo "no space left" >&2; exit 3')
  assert.deepEqual(await programs.run(failing, [], 5_000), {
    ok: false,
    reason: 'failed',
    error: 'no space left',
    output: 'half\n',
  })
  assert.partialDeepStrictEqual(await programs.run(join(folder, 'missing'), [], 5_000), { reason: 'not-started' })
})

test('where too many files are open no program starts, and the app goes on', () => {
  const script = `
    import { openSync } from 'node:fs'
    import { captureProgram } from '${import.meta.dirname}/capture-program.ts'
    import { runProgram } from '${import.meta.dirname}/run-program.ts'
    try { for (;;) openSync('/dev/null') } catch {}
    const options = { environment: {}, timeoutMs: 1_000 }
    const run = await runProgram('/bin/true', [], options)
    console.log(run.error, (await captureProgram('/bin/true', [], options)).failure)`
  const limited = ['-c', 'ulimit -n 60; exec "$0" --input-type=module -e "$1"', process.execPath, script]
  const output = execFileSync('/bin/bash', limited, { encoding: 'utf8' })
  assert.equal(output, 'spawn /bin/sh EMFILE spawn /bin/sh EMFILE\n')
})

const endings = [
  { rule: 'at its time limit', timeoutMs: 1_000, quits: false, error: /^installer did not end within/ },
  { rule: 'at the quit', timeoutMs: 60_000, quits: true, error: /^installer was stopped/ },
]
for (const { rule, timeoutMs, quits, error } of endings) {
  test(`a program ends ${rule}, with all that it has started`, async () => {
    const child = join(folder, 'child')
    const installer = addProgram('installer', `(trap '' TERM HUP; sleep 600) & echo $! > '${child}'; wait`)
    const ending = programs.run(installer, [], timeoutMs)
    while (!existsSync(child) || !readFileSync(child, 'utf8')) await wait(10)
    if (quits) programs.close()
    const result = await ending
    assert.match(result.ok ? '' : result.error, error)
    while (isRunning(readFileSync(child, 'utf8').trim())) await wait(10) // a busy computer takes a moment to end it
  })
}

test('a server that the program leaves running does not hold up its answer', async () => {
  const starter = addProgram('starter', `sleep 30 & echo $! > '${folder}/server'; echo started`)
  const result = await programs.run(starter, [], 20_000)
  const server = readFileSync(join(folder, 'server'), 'utf8').trim()
  assert.deepEqual(result, { ok: true, output: 'started\n' })
  assert.equal(isRunning(server), true)
  process.kill(Number(server))
})

function isRunning(pid: string): boolean {
  try {
    process.kill(Number(pid), 0)
  } catch {
    return false
  }
  const stat = `/proc/${pid}/stat`
  return !existsSync(stat) || !readFileSync(stat, 'utf8').includes(') Z ') // ended, but its parent has not looked yet
}
