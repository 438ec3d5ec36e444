/** The applications that this desktop offers in its menu. */
import { readdir, readFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'

export type DesktopApp = {
  name: string
  /** By which its windows are known. */
  windowClass: string
  command: string[]
  /** All that people call it, in lower case: its name in other languages, what it is, its program. */
  otherNames: string[]
}

export async function listDesktopApps(environment: NodeJS.ProcessEnv): Promise<DesktopApp[]> {
  const own = environment['XDG_DATA_HOME'] || join(environment['HOME'] ?? '/', '.local', 'share')
  const shared = (environment['XDG_DATA_DIRS'] || '/usr/local/share:/usr/share').split(delimiter)
  const found = new Map<string, DesktopApp | null>()
  for (const folder of [own, ...shared].map((data) => join(data, 'applications'))) {
    const files = await readdir(folder, { recursive: true }).catch(() => [])
    for (const file of files.filter((name) => name.endsWith('.desktop'))) {
      if (found.has(file)) continue // the user's own entry replaces that of the system
      const text = await readFile(join(folder, file), 'utf8').catch(() => '')
      found.set(file, parseDesktopEntry(text, file))
    }
  }
  return [...found.values()].filter((app) => app !== null).sort((one, other) => one.name.localeCompare(other.name))
}

/** The one of this name, else one whose name begins with it or contains it. */
export function findDesktopApp(apps: DesktopApp[], name: string): DesktopApp | undefined {
  const wanted = name.trim().toLowerCase()
  if (!wanted) return undefined
  const namesOf = (app: DesktopApp) => [app.name.toLowerCase(), app.windowClass.toLowerCase(), ...app.otherNames]
  return (
    apps.find((app) => app.name.toLowerCase() === wanted) ??
    apps.find((app) => namesOf(app).includes(wanted)) ??
    apps.find((app) => app.name.toLowerCase().startsWith(wanted)) ??
    apps.find((app) => namesOf(app).some((other) => other.startsWith(wanted))) ??
    apps.find((app) => namesOf(app).some((other) => other.includes(wanted)))
  )
}

/** null for what the menu doesn't show. */
export function parseDesktopEntry(text: string, file: string): DesktopApp | null {
  const [section = ''] = text.replace(/^[^[]*\[Desktop Entry\]/, '').split(/^\[/m)
  const fields = new Map(
    section.split('\n').flatMap((line): [string, string][] => {
      const split = line.indexOf('=')
      return split > 0 && !line.startsWith('#') ? [[line.slice(0, split).trim(), line.slice(split + 1).trim()]] : []
    }),
  )
  const name = fields.get('Name')
  const command = splitCommand(unescapeText(fields.get('Exec') ?? ''))
  const isHidden = ['NoDisplay', 'Hidden', 'Terminal'].some((key) => fields.get(key) === 'true')
  if (!name || !command.length || fields.get('Type') !== 'Application' || isHidden) return null
  const others = [...fields].flatMap(([key, value]) => (/^(Name\[|GenericName)/.test(key) ? [value] : []))
  const program = command[0]!.split('/').at(-1)!
  const id = file.replace(/\.desktop$/, '')
  return {
    name: unescapeText(name),
    windowClass: fields.get('StartupWMClass') || program,
    command,
    otherNames: [...others, program, id].map((other) => other.toLowerCase()),
  }
}

/** Without the places where a file or an address would stand. */
function splitCommand(text: string): string[] {
  const words = text.match(/"(?:[^"\\]|\\.)*"|[^\s"]+/g) ?? []
  return words.flatMap((word) => {
    if (/^%[a-zA-Z]$/.test(word)) return []
    const plain = word.startsWith('"') ? word.slice(1, -1).replace(/\\(.)/g, '$1') : word
    return [plain.replaceAll('%%', '%')]
  })
}

function unescapeText(text: string): string {
  return text.replace(/\\([sntr\\])/g, (_, letter) => ({ s: ' ', n: '\n', t: '\t', r: '\r' })[letter as 's'] ?? '\\')
}
