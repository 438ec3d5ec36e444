/** Keeps the lines of a person apart, which markdown would make one. In code they stay as they are anyway. */
export function keepLineBreaks(text: string): string {
  let isCode = false
  return text
    .split('\n')
    .map((line) => {
      if (/^\s*(?:```|~~~)/.test(line)) isCode = !isCode
      return isCode || !line.trim() ? line : `${line.trimEnd()}  `
    })
    .join('\n')
}
