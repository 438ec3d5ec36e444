/** An id from elsewhere must not lead to another folder. */
export function isFileName(text: string): boolean {
  return text !== '' && !/[/\\\0]/.test(text) && !/^\.+$/.test(text)
}
