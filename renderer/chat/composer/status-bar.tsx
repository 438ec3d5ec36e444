/** Below the conversation: with what the next prompt is answered, and where. */
export function StatusBar() {
  return null
}
