/** Asks System Events, which macOS lets the app do once the user has allowed it. */
import { quoteForAppleScript } from '../../computer-use/mac/apple-script.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'

const SCRIPT_TIMEOUT_MS = 6_000
const PLAIN_SCRIPT_TIMEOUT_MS = 3_000
const UNAVAILABLE = '[Accessibility unavailable — add Tarvio to System Preferences > Privacy > Accessibility]'

type Dependencies = { programs: LocalPrograms; log: (message: string) => void; longestPart: number }

/**
 * Tries the full element tree first. Where that script fails or runs out of time, a simpler
 * AppleScript asks for titles alone, with half the time. Both find the program by name, but the
 * first tries the pid before it.
 */
export async function readMacWindow(
  name: string,
  pid: number,
  { programs, log, longestPart }: Dependencies,
): Promise<string> {
  const args = ['-l', 'JavaScript', '-e', elementsScript(name, pid, longestPart)]
  const elements = await programs.run('/usr/bin/osascript', args, SCRIPT_TIMEOUT_MS)
  // A script that ran but printed nothing is a result, not a failure, so the second script is not
  // tried.
  if (elements.ok) return elements.output.trim() || '[Empty window]'
  log(`[a11y] JXA error: ${elements.error.slice(0, 100)}`)
  const titles = await programs.runAppleScript(titlesScript(name), PLAIN_SCRIPT_TIMEOUT_MS)
  // The second script catches its own errors and returns the same sentence as ordinary output. The
  // constant here serves the case where the run itself fails.
  return titles.ok ? titles.output.trim() || '[Empty]' : UNAVAILABLE
}

function elementsScript(name: string, pid: number, longestPart: number): string {
  // osascript prints the value of the last expression, which is why the script ends in a bare
  // conditional. JSON.stringify makes the name a complete literal, so quotes in it do not end the
  // string. Backslashes are doubled because this template takes one of them away. Each property is
  // read in its own try, so an element without a title can still show its value. As on Linux, an
  // element without text takes no line and no level: the children of an unnamed group at depth 1
  // are visited at depth 1 too. Labels end after 80 characters, values after longestPart.
  return `
    const name = ${JSON.stringify(name)}
    const events = Application('System Events')
    const first = (found) => { try { return found.length ? found[0] : null } catch { return null } }
    const read = (get) => { try { return String(get() ?? '') } catch { return '' } }
    const program = first(events.processes.whose({ unixId: ${pid} })) || first(events.processes.whose({ name }))
    const windows = program ? program.windows() : []
    const lines = []
    const cut = (text) => text.length > ${longestPart} ? text.slice(0, ${longestPart}) + '\\n[truncated]' : text
    function visit(element, depth) {
      if (depth > 3 || lines.length > 120) return
      try {
        const role = element.role().replace('AX', '')
        const label = read(() => element.title()) || read(() => element.description())
        const value = read(() => element.value())
        const hasValue = value !== '' && value !== 'null'
        const isShown = label !== '' || hasValue
        if (isShown) {
          const told = hasValue && value !== label ? ' = ' + cut(value) : ''
          lines.push('  '.repeat(depth) + role + (label ? ': ' + label.slice(0, 80) : '') + told)
        }
        for (const child of element.uiElements()) {
          if (lines.length >= 120) return
          visit(child, isShown ? depth + 1 : depth)
        }
      } catch {}
    }
    if (windows.length) {
      lines.push('Window: ' + read(() => windows[0].title()))
      for (const element of windows[0].uiElements()) visit(element, 0)
      if (lines.length >= 120) lines.push('[truncated]')
    }
    !program ? name + ' not found' : !windows.length ? 'No windows' : lines.join('\\n')`
}

function titlesScript(name: string): string[] {
  // Handed over as separate lines, hence the split at the end. The inner try skips an element
  // whose title cannot be read, so that the rest is still listed; the outer one answers for the
  // whole script.
  return `try
  tell application "System Events"
    set program to first process whose name is ${quoteForAppleScript(name)}
    if (count of windows of program) is 0 then return "No windows"
    set found to "Window: " & (name of window 1 of program) & linefeed
    repeat with element in UI elements of window 1 of program
      try
        if title of element is not "" then set found to found & "  " & (role of element) & ": " & (title of element) & linefeed
      end try
    end repeat
    return found
  end tell
on error
  return ${quoteForAppleScript(UNAVAILABLE)}
end try`.split('\n')
}
