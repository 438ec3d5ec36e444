/** How the scripts are run that other projects publish to install themselves. */
import { outsideAddress } from '../../../outside-address.ts'
import type { BootstrapJob, InstallerScript } from './bootstrap-jobs.ts'

/**
 * One line of shell for a script under `set -e`: the installer runs only once all of it has arrived, because half of it
 * could do anything, and it is never fetched over an open connection, even when the server points elsewhere.
 */
export function installerCommand({ address, shell }: InstallerScript): string {
  const download = `curl -fsSL --proto-redir =https ${quoteForShell(outsideAddress(address))}`
  return `installer=$(${download}); ${shell} -c "$installer"`
}

export function buildTerminalScript(job: BootstrapJob<'terminal'>): string {
  return [
    'set -e',
    `echo "Tarvio setup: ${job.title}"`,
    'echo "This command is running in your Terminal so any password prompts stay under your control."',
    'echo ""',
    installerCommand(job.run),
    'echo ""',
    `echo "Tarvio setup finished: ${job.title}"`,
  ].join('\n')
}

/**
 * AppleScript that types the script into a new Terminal window. The script is typed as one command: line by line, the
 * installer's first question would be answered by the line after it.
 */
export function terminalAppleScript(script: string): string[] {
  const command = `/bin/bash -c ${quoteForShell(script)}`
  return ['tell application "Terminal"', 'activate', `do script ${quoteForAppleScript(command)}`, 'end tell']
}

function quoteForShell(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`
}

function quoteForAppleScript(text: string): string {
  return `"${text.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"`
}
