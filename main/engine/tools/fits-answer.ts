/** As JSON, where quotes and line breaks take two characters. */
const MAX_LENGTH = 9_500

/** Whether a text reaches the model whole in the answer of a tool, whose end is cut off when it is longer. */
export function fitsAnswer(text: string): boolean {
  return JSON.stringify(text).length <= MAX_LENGTH
}
