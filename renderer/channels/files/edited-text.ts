/** The text of a file while the user edits it. A text field has no line ends but its own, and the file keeps those that it had. */
export type EditedText = {
  text: string
  /** As last read or written, in the line ends of the field. */
  saved: string
  /** All lines of the file end with CR LF. */
  hasCrLf: boolean
  isSaving: boolean
}

export function editText(content: string): EditedText {
  const text = content.replace(/\r\n?/g, '\n')
  const hasCrLf = text.includes('\n') && content === text.replaceAll('\n', '\r\n')
  return { text, saved: text, hasCrLf, isSaving: false }
}

export const isUnsaved = ({ text, saved }: EditedText) => text !== saved

export const textForFile = ({ text, hasCrLf }: EditedText) => (hasCrLf ? text.replaceAll('\n', '\r\n') : text)

/** The file has changed on disk. What the user has typed stays. */
export function rereadText(edited: EditedText | null, read: EditedText): EditedText {
  return edited && isUnsaved(edited) ? { ...read, text: edited.text, isSaving: edited.isSaving } : read
}
