/** The small files by which Linux desktops know a program: what it is called, how it starts, what it opens. */
import type { Launch } from '../desktop-shell.ts'

type DesktopEntry = {
  name: string
  /** The desktop starts it in an environment of its own. */
  launch: Pick<Launch, 'command' | 'args'>
  /** The program takes an address as its last argument. */
  takesAddress?: boolean
  fields?: Record<string, string>
}

export function writeDesktopEntry({ name, launch, takesAddress, fields = {} }: DesktopEntry): string {
  const words = [launch.command, ...launch.args].map(quote)
  const lines = {
    Type: 'Application',
    Name: name,
    Exec: [...words, ...(takesAddress ? ['%u'] : [])].join(' '),
    ...fields,
  }
  return `[Desktop Entry]\n${Object.entries(lines)
    .map(([key, value]) => `${key}=${value}\n`)
    .join('')}`
}

/**
 * A quoted word is escaped twice, as an argument and as a text of the file. Plain words stay bare: `xdg-open`, which reads
 * entries itself on some desktops, does not understand quotes around a command.
 */
function quote(word: string): string {
  const literal = word.replaceAll('%', '%%')
  if (/^[\w@%+=:,./-]+$/.test(word)) return literal
  const argument = literal.replace(/["`$\\]/g, '\\$&')
  return `"${argument.replaceAll('\\', '\\\\')}"`
}
