import type { Asides } from './asides.ts'

const FORMULA_BLOCK = /(?<=^[ \t]*)\$\$[ \t]*\n(?:(?!\$\$)[\s\S])*(?<=\n[ \t]*)\$\$(?=[ \t]*$)/gm
/** One that has a line to itself is a block too: "$$E = mc^2$$", and below it "where m is the mass". */
const FORMULA_LINE = /^([ \t]*)\$\$[ \t]*([^$\n]*[^$\s])[ \t]*\$\$(?=[ \t]*$)/gm
/** Of a text that is still being written. */
const OPEN_FORMULA_BLOCK = /(?<=^[ \t]*)\$\$[ \t]*(?:\n(?![ \t]*\n)(?:(?!\$\$|\n[ \t]*\n)[\s\S])*)?$(?![\s\S])/m
/** It ends with its paragraph or list item. */
const FORMULA = /\$\$(?:\s*\\begin\{[^$]*|(?:(?!\n[ \t]*(?:\n|[-*+•] |\d+[.)] |#{1,6} |>))[\s\S])*?)\$\$/g
/** "A good place ($$)" tells how dear it is. */
const PRICE_LEVEL = /(?<![$\\])(?:\${3,}|(?<=[(|][ \t]*)\$\$(?=[ \t]*[)|]))(?!\$)/g
const SIGNS = /(?<!\\)\$\$/g

export function setFormulasAside(text: string, asides: Asides): string {
  const takeSigns = (signs: string) => asides.take(signs.replaceAll('$', '\\$'))
  return (
    markFormulas(text)
      .replace(PRICE_LEVEL, takeSigns)
      .replace(FORMULA_BLOCK, (formula) => asides.take(formula, '```'))
      .replace(FORMULA_LINE, (_, indent: string, formula: string) => {
        return indent + asides.take(['$$', formula, '$$'].join(`\n${indent}`), '```')
      })
      // One that is written over several lines but not alone on them would draw all that follows into it.
      .replace(FORMULA, (formula) => asides.take(formula.replace(/\s*\n\s*/g, ' ')))
      .replace(OPEN_FORMULA_BLOCK, (formula) => asides.take(formula, '```'))
      // So would signs that have no partner.
      .replace(SIGNS, takeSigns)
  )
}

/** What no amount of money has: these signs, or letters that make no word, as in "$n$" and "$f(x) > 0$". */
const MATHEMATICAL = /[\\^_=]|^(?=.*[A-Za-z])(?!.*[A-Za-z]{2})/

/** Models write formulas in other ways too, and are told to: "$x^2$", "\(x^2\)" and "\[x^2\]". */
function markFormulas(text: string): string {
  const mark = (written: string, formula: string) => (MATHEMATICAL.test(formula) ? `$$${formula}$$` : written)
  return text
    .replace(/(?<!\\)\\\[((?:(?!\\[[\]]|\n[ \t]*\n)[\s\S])+)\\\]/g, mark)
    .replace(/(?<!\\)\\\(((?:(?!\\[()])[^\n])+)\\\)/g, (_, formula: string) => `$$${formula}$$`)
    .replace(/(?<![\w$\\])\$(?=\S)([^$\n]*[^\s$\\])\$(?![\w$])/g, mark)
}
