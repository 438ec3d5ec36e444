/**
 * In an installed app, the messaging daemon is a login service of the operating system: it keeps running when the app is closed,
 * and starts again at login.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

const LABEL = 'com.tarvio.daemon'
const UNIT = 'tarvio-daemon'
const TASK = 'TarvioDaemon'

export type DaemonServiceOptions = {
  daemonBinPath: string
  /** The account's folder, also for the logs. */
  userData: string
  tarvioRoot?: string
  clerkUserId?: string
}

type RunCommand = (program: string, args: string[]) => Promise<unknown>
type System = { platform: NodeJS.Platform; home: string; run: RunCommand }
const SYSTEM: System = { platform: process.platform, home: process.env.HOME ?? homedir(), run: promisify(execFile) }

export async function installDaemonService(options: DaemonServiceOptions, system = SYSTEM): Promise<void> {
  if (system.platform === 'darwin') await installLaunchAgent(options, system)
  if (system.platform === 'linux') await installSystemdUserUnit(options, system)
  if (system.platform === 'win32') await installWindowsDaemonTask(options, system)
}

/** Never fails: there may be none. */
export async function uninstallDaemonService(system = SYSTEM): Promise<void> {
  const attempt = (program: string, ...args: string[]) => system.run(program, args).catch(() => {})
  if (system.platform === 'darwin') {
    await attempt('launchctl', 'unload', '-w', launchAgentPath(system))
    removeFile(launchAgentPath(system))
  }
  if (system.platform === 'linux') {
    await attempt('systemctl', '--user', 'disable', '--now', UNIT)
    removeFile(unitPath(system))
  }
  if (system.platform === 'win32') await attempt('schtasks', '/Delete', '/TN', TASK, '/F')
}

async function installLaunchAgent(options: DaemonServiceOptions, system: System) {
  const path = launchAgentPath(system)
  const { output, error } = prepareLogs(options)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, buildLaunchdPlist(LABEL, [options.daemonBinPath], buildDaemonEnv(options), output, error))
  // One that runs already would keep the folders and the token of another account.
  await system.run('launchctl', ['unload', path]).catch(() => {})
  await system.run('launchctl', ['load', '-w', path])
}

async function installSystemdUserUnit(options: DaemonServiceOptions, system: System) {
  const path = unitPath(system)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, buildSystemdUnit(options, prepareLogs(options)))
  await system.run('systemctl', ['--user', 'daemon-reload'])
  await system.run('systemctl', ['--user', 'enable', '--now', UNIT])
  await system.run('systemctl', ['--user', 'restart', UNIT]) // one that runs already knows nothing of the new unit
}

async function installWindowsDaemonTask({ daemonBinPath }: DaemonServiceOptions, { run }: System) {
  await run('schtasks', ['/Create', '/TN', TASK, '/SC', 'ONLOGON', '/TR', `"${daemonBinPath}"`, '/F'])
}

export function buildDaemonEnv({ userData, tarvioRoot, clerkUserId }: DaemonServiceOptions): [string, string][] {
  return [
    ['TARVIO_USER_DATA_PATH', userData],
    ...(tarvioRoot ? [['TARVIO_TARVIO_ROOT', tarvioRoot] as [string, string]] : []),
    ...(clerkUserId ? [['TARVIO_CLERK_USER_ID', clerkUserId] as [string, string]] : []),
  ]
}

export function buildLaunchdPlist(
  label: string,
  programArguments: string[],
  environment: [string, string][],
  outputPath: string,
  errorPath: string,
): string {
  const text = (value: string) => `<string>${escapePlistText(value)}</string>`
  const variables = environment.filter(([name, value]) => name && value)
  const lines = [
    '<key>Label</key>',
    text(label),
    ...(variables.length > 0
      ? [
          '<key>EnvironmentVariables</key>',
          '<dict>',
          ...variables.map(([name, value]) => `  <key>${escapePlistText(name)}</key>${text(value)}`),
          '</dict>',
        ]
      : []),
    '<key>ProgramArguments</key>',
    '<array>',
    ...programArguments.map((argument) => `  ${text(argument)}`),
    '</array>',
    '<key>RunAtLoad</key>',
    '<true/>',
    '<key>KeepAlive</key>',
    '<true/>',
    '<key>StandardOutPath</key>',
    text(outputPath),
    '<key>StandardErrorPath</key>',
    text(errorPath),
  ]
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple Computer//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
${lines.map((line) => `  ${line}`).join('\n')}
</dict>
</plist>
`
}

export function escapePlistText(text: string): string {
  const entities: Record<string, string> = { '<': '&lt;', '>': '&gt;', '&': '&amp;', "'": '&apos;', '"': '&quot;' }
  return text.replace(/[<>&'"]/g, (character) => entities[character]!)
}

export function buildSystemdUnit(options: DaemonServiceOptions, logs: { output: string; error: string }): string {
  const variables = buildDaemonEnv(options).map(([name, value]) => `Environment=${quoteForSystemd(`${name}=${value}`)}`)
  return `[Unit]
Description=Tarvio Daemon

[Service]
ExecStart=${quotePathForSystemd(options.daemonBinPath)}
Restart=always
${variables.join('\n')}
StandardOutput=append:${doublePercent(logs.output)}
StandardError=append:${doublePercent(logs.error)}

[Install]
WantedBy=default.target
`
}

/** systemd takes what stands before a space for the program. */
function quotePathForSystemd(path: string): string {
  return /[\s"'\\]/.test(path) ? quoteForSystemd(path) : doublePercent(path)
}

function quoteForSystemd(text: string): string {
  return `"${doublePercent(text).replace(/[\\"]/g, '\\$&')}"`
}

/** A single one begins a placeholder, also in a path. */
function doublePercent(text: string): string {
  return text.replaceAll('%', '%%')
}

function prepareLogs({ userData }: DaemonServiceOptions) {
  const folder = join(userData, 'logs')
  mkdirSync(folder, { recursive: true })
  return { output: join(folder, 'daemon.out.log'), error: join(folder, 'daemon.err.log') }
}

function launchAgentPath({ home }: System): string {
  return join(home, 'Library', 'LaunchAgents', `${LABEL}.plist`)
}

function unitPath({ home }: System): string {
  return join(home, '.config', 'systemd', 'user', `${UNIT}.service`)
}

function removeFile(path: string) {
  try {
    rmSync(path, { force: true })
  } catch {
    // Without its program the service does nothing.
  }
}
