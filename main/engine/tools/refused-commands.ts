/** Commands that could destroy the user's system or files. They are refused, whatever the user has agreed to. */
const REFUSED_FORMS = [/sudo\s+rm/i, /mkfs/i, /dd\s+if=/i, />\s*\/dev\//i, /format\s+c:/i]

export function isRefusedCommand(command: string): boolean {
  return REFUSED_FORMS.some((form) => form.test(command)) || forcesRemoval(command)
}

/** `rm` with what follows it, as long as that is flags and the places that must not be removed. */
const REMOVALS = /\brm((?:\s+[-/~*]\S*)+)/gi

/** Whether `rm` gets both of its flags, in any spelling, and a path from the root or the home folder, or everything. */
function forcesRemoval(command: string): boolean {
  const unquoted = command.replace(/["'\\]/g, '')
  const plain = unquoted.replace(/\$HOME\b|\$\{HOME\}/g, '~').replace(/(?<=\s)\.\/\*/g, '*')
  return plain.matchAll(REMOVALS).some(([, list]) => {
    const words = list!.toLowerCase().trim().split(/\s+/)
    const hasFlag = (name: string) => words.some((word) => isFlag(word, name))
    return hasFlag('recursive') && hasFlag('force') && words.some((word) => !word.startsWith('-'))
  })
}

/** Long flags may be shortened, and short ones joined. */
function isFlag(word: string, name: string): boolean {
  if (word.startsWith('--')) return word.length > 2 && name.startsWith(word.slice(2))
  return word.startsWith('-') && word.includes(name.charAt(0))
}
