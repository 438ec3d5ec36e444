/** As JSON, where quotes and line breaks take two characters. */
const MAX_LENGTH = 9_500

/** Whether it reaches the model whole in the answer of a tool, whose end is cut off when it is longer. */
export function fitsAnswer(content: string | object): boolean {
  return JSON.stringify(content).length <= MAX_LENGTH
}
