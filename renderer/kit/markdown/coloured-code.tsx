/*
 * Finds the grammar for a named language, waits for it and draws the code line by line in coloured
 * pieces. A name that matches nothing gives the plain code back. One `ColouredText` lives as long
 * as the drawn block and hands back the same objects for finished lines, so the memoised lines
 * skip drawing.
 */
import { LanguageDescription } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import type { Parser } from '@lezer/common'
import { memo, use, useState } from 'react'
import { type CodeLine, ColouredText } from './coloured-text.ts'
import type { Code } from './markdown-blocks.ts'
import './coloured-code.css'

export default function ColouredCode({ language, code }: Required<Code>) {
  const known = findLanguage(language ?? '')
  if (!known) return code
  // `load` keeps its promise, so `use` meets the same one at the next drawing instead of
  // suspending again.
  const { parser } = use(known.load()).language
  // The state below holds on to its first parser, so another language has to mount anew.
  return <ColouredLines key={language} parser={parser} code={code} />
}

/** Models name languages by their names, short names or file endings. */
function findLanguage(name: string): LanguageDescription | null {
  return (
    LanguageDescription.matchLanguageName(languages, name, false) ??
    LanguageDescription.matchFilename(languages, `code.${name}`)
  )
}

function ColouredLines({ parser, code }: { parser: Parser; code: string }) {
  const [text] = useState(() => new ColouredText(parser))
  return text.read(code).map((line, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: code only grows at its end.
    <Line key={index} line={line} />
  ))
}

const Line = memo(({ line }: { line: CodeLine }) => (
  <>
    {line.map(({ text, colour }, index) =>
      colour ? (
        // biome-ignore lint/suspicious/noArrayIndexKey: as above.
        <span key={index} data-code={colour}>
          {text}
        </span>
      ) : (
        text
      ),
    )}
    {'\n'}
  </>
))
