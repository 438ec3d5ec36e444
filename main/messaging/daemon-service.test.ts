import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { installDaemonService } from './daemon-service.ts'

const services = [
  {
    platform: 'linux',
    file: '.config/systemd/user/tarvio-daemon.service',
    holds: ['ExecStart="/opt/My & Tarvio/100%%/tarvio-daemon"', 'Environment="TARVIO_CLERK_USER_ID=a\\"b"'],
    commands: ['--user daemon-reload', '--user enable --now tarvio-daemon', '--user restart tarvio-daemon'],
  },
  {
    platform: 'darwin',
    file: 'Library/LaunchAgents/com.tarvio.daemon.plist',
    holds: ['<string>/opt/My &amp; Tarvio/100%/tarvio-daemon</string>', '<string>a&quot;b</string>'],
    commands: [/^unload /, /^load -w /],
  },
] as const

for (const { platform, file, holds, commands } of services) {
  test(`on ${platform}, the service names the program and the account, and one that runs already is replaced`, async (t) => {
    const home = mkdtempSync(join(tmpdir(), 'tarvio-service-'))
    t.after(() => rmSync(home, { recursive: true }))
    const ran: string[] = []
    const run = async (_program: string, args: string[]) => void ran.push(args.join(' '))
    const daemonBinPath = '/opt/My & Tarvio/100%/tarvio-daemon'
    await installDaemonService({ daemonBinPath, userData: home, clerkUserId: 'a"b' }, { platform, home, run })
    const text = readFileSync(join(home, file), 'utf8')
    for (const part of holds) assert.ok(text.includes(part), `${part} is missing in\n${text}`)
    assert.equal(ran.length, commands.length)
    for (const [index, command] of commands.entries()) {
      if (typeof command === 'string') assert.equal(ran[index], command)
      else assert.match(ran[index]!, command)
    }
  })
}
