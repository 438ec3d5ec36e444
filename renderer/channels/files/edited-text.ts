/** The text of a file while the user edits it. A text field has no line ends but its own, and the file keeps those that it had. */
export type EditedText = {
  text: string
  /** As last read or written, in the line ends of the field. */
  saved: string
  /** All lines of the file end with CR LF. */
  hasCrLf: boolean
  /** Of the file from which the user's text was made. Empty once others have written something else there. */
  version: string
  isSaving: boolean
  /** Others have changed the file, and the user is asked whether to save over that. */
  isRefused: boolean
}

/** By file: what the user has typed and not saved, while they look at another file or at the chat. */
export type UnsavedTexts = Map<string, EditedText>

export function keepUnsaved(unsaved: UnsavedTexts, file: string, edited: EditedText) {
  if (isUnsaved(edited)) unsaved.set(file, { ...edited, isSaving: false, isRefused: false })
  else unsaved.delete(file)
}

/** Also when another file is open by then. What was typed while it was being saved stays. */
export function noteSaved(unsaved: UnsavedTexts, file: string, saved: Pick<EditedText, 'saved' | 'version'>) {
  const edited = unsaved.get(file)
  if (edited) keepUnsaved(unsaved, file, { ...edited, ...saved })
}

export function editText(content: string, version: string): EditedText {
  const text = content.replace(/\r\n?/g, '\n')
  const hasCrLf = text.includes('\n') && content === text.replaceAll('\n', '\r\n')
  return { text, saved: text, hasCrLf, version, isSaving: false, isRefused: false }
}

export const isUnsaved = ({ text, saved }: EditedText) => text !== saved

export const textForFile = ({ text, hasCrLf }: EditedText) => (hasCrLf ? text.replaceAll('\n', '\r\n') : text)

/** The file has changed on disk. What the user has typed stays. */
export function rereadText(edited: EditedText | null, read: EditedText): EditedText {
  if (!edited || !isUnsaved(edited) || edited.text === read.saved) return read
  const isSame = edited.version !== '' && read.saved === edited.saved
  return { ...edited, saved: read.saved, hasCrLf: read.hasCrLf, version: isSame ? read.version : '' }
}
