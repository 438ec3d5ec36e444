import type { CliTranslator } from './cli-line.ts'

/** For those who join all that a program says: what it said before and after a tool would run into each other. */
export function inParagraphs<Translator extends CliTranslator>(translator: Translator): Translator {
  const translate = translator.translate.bind(translator)
  let hasSpoken = false
  translator.translate = (line) =>
    translate(line).map((event) => {
      if (event.type === 'task_complete' || event.type === 'error') hasSpoken = false
      if (event.type !== 'text_chunk') return event
      const gap = hasSpoken && !translator.continuesText ? '\n\n' : ''
      hasSpoken = true
      return { ...event, text: gap + event.text }
    })
  return translator
}
