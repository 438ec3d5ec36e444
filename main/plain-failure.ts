/** Says in a user's words why a disk or the network has failed. The log keeps what the system said. */
import { basename } from 'node:path'
import { NO_CONNECTION } from '../window-bridge/result.ts'
import { finalName } from './files/write-file-atomically.ts'

/** A longer one repeats what it was given, and searching that could take hours. */
const MAX_LENGTH = 20_000
const FULL = 'The disk is full'
const PLAIN_TEXTS: [RegExp, string][] = [
  [/\bnpm (?:error|ERR!) code ENOSPC\b[\s\S]*/g, FULL],
  [/\bnpm (?:error|ERR!) code (?:ENOTFOUND|EAI_AGAIN|ECONN[A-Z]+|ETIMEDOUT)\b[\s\S]*/g, NO_CONNECTION],
  [/\b(?:ENOSPC|EDQUOT): [^,\n]+(?:, \w+(?: '[^\n]*')?)?|\bdatabase or disk is full/g, FULL],
  [/(?:\b\w+ \/[^:\n]+: )?\bno space left on device\b/g, FULL], // as Ollama and other programs in Go say it
  [/(?<!\S)\S*\btar: [^\n]*(?:Wrote only|[Nn]o space left)[\s\S]*/g, FULL],
  [/\bcurl: \((?:5|6|7|28|35|52|56)\) [^\n]*/g, NO_CONNECTION],
  [/\bfatal: unable to access '[^\n]*': (?:Could not resolve|Failed to connect)[^\n]*/g, NO_CONNECTION], // by git
  [/\bfetch failed: (?=\S)|\bcurl: \(\d+\) /g, ''],
  [/\bThe requested URL returned error: (\d+)/g, 'The download failed (HTTP $1). Try again later.'],
  [/\bfetch failed\b/g, NO_CONNECTION],
  [
    /\b(?:connect|getaddrinfo|read|write) E(?:CONN|NOTFOUND|AI_|TIMEDOUT|HOST|NET|PIPE|ACCES)[A-Z]*\b(?: [\w.:[\]-]+)?/g,
    NO_CONNECTION,
  ],
]
/** Such as "EACCES: permission denied, open '/home/ada/notes.txt'". */
const FILE_FAILURE = /\bE(?!RROR)[A-Z]{2,}: ([a-z])([^,\n]*), \w+\b(?: '([^\n]*)'|(?! \w))/g

export function plainFailure(text: string): string {
  if (text.length > MAX_LENGTH) return text
  const plain = PLAIN_TEXTS.reduce((written, [pattern, words]) => written.replace(pattern, words), text)
  return plain.replace(FILE_FAILURE, (_whole, first: string, rest: string, path?: string) => {
    const reason = first.toUpperCase() + rest
    return path ? `${reason}: "${finalName(basename(path))}"` : reason
  })
}
