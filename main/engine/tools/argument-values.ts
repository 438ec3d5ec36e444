/** Reads the arguments of a tool as what they are meant to be, whatever the model has written. */
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'

/** A record is JSON that the model has not put into a text, such as the `content` of a package.json. */
export function textOf(value: unknown): string {
  return isRecord(value) ? toJson(value) : String(value ?? '')
}

/** Of what is stored: here a list is JSON too. Elsewhere, as in `command: ["ls"]`, it stands for its only text. */
export function contentOf(value: unknown): string {
  return Array.isArray(value) ? toJson(value) : textOf(value)
}

/** Empty for what can be no name: an agent would be called `{"name":"Ada"}`. */
export function nameOf(value: unknown): string {
  return isText(value) || isNumber(value) ? String(value) : ''
}

export function positiveNumberOf(value: unknown, otherwise: number): number {
  const number = Number(value)
  return number > 0 ? number : otherwise
}

function toJson(value: object): string {
  return JSON.stringify(value, null, 2)
}
