import type { Asides } from './asides.ts'

const FORMULA_BLOCK = /(?<=^[ \t]*)\$\$[ \t]*\n(?:(?!\$\$)[\s\S])*(?<=\n[ \t]*)\$\$(?=[ \t]*$)/gm
/** One that has a line to itself is a block too: "$$E = mc^2$$", and below it "where m is the mass". */
const FORMULA_LINE = /^([ \t]*)\$\$[ \t]*(?![ \t])([^$\n]*[^$\s])[ \t]*\$\$(?=[ \t]*$)/gm
/** Of a text that is still being written. */
const OPEN_FORMULA_BLOCK = /(?<=^[ \t]*)\$\$[ \t]*(?:\n(?![ \t]*\n)(?:(?!\$\$|\n[ \t]*\n)[\s\S])*)?$(?![\s\S])/m
/** It ends with its paragraph or list item. */
const FORMULA = /\$\$(?:\s*\\begin\{[^$]*|(?:(?!\n[ \t]*(?:\n|[-*+•] |\d+[.)] |#{1,6} |>))[\s\S])*?)\$\$/g
/** "A good place ($$)" tells how dear it is. */
const PRICE_LEVEL = /(?<![$\\])(?:\${3,}|(?<=[(|][ \t]*)\$\$(?=[ \t]*[)|]))(?!\$)/g
const PUNCTUATION = /[!-/:-@[-`{-~]/g
const SIGNS = /(?<!\\)\$\$/g

/** Without `areDrawn`, nothing in a formula means anything. */
export function setFormulasAside(text: string, asides: Asides, areDrawn: boolean): string {
  const takeSigns = (signs: string) => asides.take(signs.replaceAll('$', '\\$'), '', signs)
  const { marked, writtenForms } = markFormulas(text)
  const takeFormula = (formula: string, drawn: string, guise: '' | '```') => {
    const written = writtenForms.get(formula) ?? formula
    return asides.take(areDrawn ? drawn : written.replace(PUNCTUATION, '\\$&'), guise, written)
  }
  return (
    marked
      .replace(PRICE_LEVEL, takeSigns)
      .replace(FORMULA_BLOCK, (formula) => takeFormula(formula, formula, '```'))
      .replace(FORMULA_LINE, (line, indent: string, formula: string) => {
        return indent + takeFormula(line.slice(indent.length), ['$$', formula, '$$'].join(`\n${indent}`), '```')
      })
      // One that is written over several lines but not alone on them would draw all that follows into it.
      .replace(FORMULA, (formula) => takeFormula(formula, formula.replace(/(?<!\s)\s*\n\s*/g, ' '), ''))
      .replace(OPEN_FORMULA_BLOCK, (formula) => asides.take(formula, '```'))
      // So would signs that have no partner.
      .replace(SIGNS, takeSigns)
  )
}

/** What no amount of money has: these signs, or letters that make no word, as in "$n$" and "$f(x) > 0$". */
const MATHEMATICAL = /[\\^_=]|^(?=.*[A-Za-z])(?!.*[A-Za-z]{2})/

/** Models write formulas in other ways too, and are told to: "$x^2$", "\(x^2\)" and "\[x^2\]". */
function markFormulas(text: string): { marked: string; writtenForms: ReadonlyMap<string, string> } {
  const writtenForms = new Map<string, string>()
  const mark = (written: string, formula: string) => {
    const marked = `$$${formula}$$`
    writtenForms.set(marked, written)
    return marked
  }
  const markMathematical = (written: string, formula: string) =>
    MATHEMATICAL.test(formula) ? mark(written, formula) : written
  const marked = text
    .replace(/(?<!\\)\\\[((?:(?!\\[[\]]|\n[ \t]*\n)[\s\S])+)\\\]/g, markMathematical)
    .replace(/(?<!\\)\\\(((?:(?!\\[()])[^\n])+)\\\)/g, mark)
    .replace(/(?<![\w$\\])\$(?=\S)([^$\n]*[^\s$\\])\$(?![\w$])/g, markMathematical)
  return { marked, writtenForms }
}
