/** What the app and the process of an orb's data write to each other. */
import { deserialize, serialize } from 'node:v8'
import type { OrbDataMethod } from './orb-data-process.ts'

export type VectorRow = { id: string; text: string; vector: number[]; metadata: unknown }
export type OrbDataCall = { id: number; method: OrbDataMethod; args: unknown[] }
export type OrbDataReply = { id: number; result: unknown } | { id: number; error: string }

/** Databases hold bytes too, which JSON can't. */
export function writeLine(message: OrbDataCall | OrbDataReply): string {
  return `${serialize(message).toString('base64')}\n`
}

export function readLine<Message extends OrbDataCall | OrbDataReply>(line: string): Message {
  return deserialize(Buffer.from(line, 'base64'))
}
