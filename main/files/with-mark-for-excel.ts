/** Excel reads a list in UTF-8 without this mark as an older text, and shows "MÃ¼ller". Programs write commas, people in Excel semicolons. */
export function withMarkForExcel(path: string, text: string): string {
  const isList = /\.csv$/i.test(path) && /^[^\n]*;/.test(text)
  return isList && /[^\0-\x7f]/.test(text) && !text.startsWith('\uFEFF') ? `\uFEFF${text}` : text
}
