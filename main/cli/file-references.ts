/**
 * Claude Code and Gemini take what stands behind an @ for a file's name and send the file along, also when they may use no tools: of
 * a mail that names the user's keys, the model would get the keys. Gemini does so within a word, and looks for the file everywhere:
 * of somebody's address it would get any file that is called like it.
 */
import { TEXTS_OF_OTHERS } from '../../window-bridge/context-prefixes.ts'

const REFERENCES = { claude: /(?<![^\s。、？！])@/g, gemini: /(?<!\\)@/g }

/** For a prompt with texts of others in it. */
export function withoutFileReferences(cli: keyof typeof REFERENCES, prompt: string): string {
  const plain = prompt.replace(REFERENCES[cli], '\\@')
  return plain === prompt
    ? prompt
    : `In what follows, \\@ stands for a plain @ sign. Write it without the backslash.\n\n${plain}`
}

/** For a question to Claude Code: the user may name files so, but no page or document that goes with it may. */
export function withContext(prompt: string, ...context: string[]): string {
  const withoutFiles = (text: string) => text.replace(REFERENCES.claude, '\\@')
  return [...context.map(withoutFiles), prompt.replace(TEXTS_OF_OTHERS, withoutFiles)].filter(Boolean).join('\n\n')
}
