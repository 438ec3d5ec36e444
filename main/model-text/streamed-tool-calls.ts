/** Puts the tool calls of one model round together from the pieces in which they stream, and reports them as they come. */
import { randomUUID } from 'node:crypto'
import type { NormalizedEvent } from '../../window-bridge/chat.ts'
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'
import type { StoredToolCall } from '../engine/main-chat-session.ts'
import { parseJson } from '../parse-json.ts'
import { parseToolArguments } from './tool-arguments.ts'

/** Careful servers send an index and an id. Others leave one out, or give several calls the same one. */
export type ToolCallPiece = {
  index?: number | undefined
  id?: string | undefined
  name: string
  text: string
  extra?: object | undefined
}

/** Some servers leave in the name what a model writes around it, as in `functions.search` and `search<|channel|>json`. */
const AROUND_NAME = /^functions\.|<\|.*$/gs

/** null for what is no piece of a call. Some servers send the arguments as a record, not as its text. */
export function readToolCallPiece(sent: unknown): ToolCallPiece | null {
  if (!isRecord(sent)) return null
  const { index, id, function: called, extra_content: extra } = sent
  const { name, arguments: args } = isRecord(called) ? called : {}
  return {
    index: isNumber(index) ? index : undefined,
    id: isText(id) ? id : undefined,
    name: isText(name) ? name.replace(AROUND_NAME, '') : '',
    text: isText(args) ? args : isRecord(args) ? JSON.stringify(args) : '',
    extra: isRecord(extra) ? extra : undefined,
  }
}

type StreamedToolCall = {
  index: number
  id: string
  /** Empty until it is known. */
  name: string
  /** Not yet reported. */
  pendingArguments: string
  allArguments: string
  /** Whether the last piece ended as a JSON object does. */
  mayBeComplete: boolean
  announced: boolean
  extra?: object
}

/** Calls that were found in the text come behind all others. */
const FIRST_INDEX_IN_TEXT = 1_000_000

export class StreamedToolCalls {
  readonly #emit: (event: NormalizedEvent) => void
  readonly #calls: StreamedToolCall[] = []
  /** The latest call for each index that the server uses. */
  readonly #byServerIndex = new Map<number, StreamedToolCall>()

  constructor(emit: (event: NormalizedEvent) => void) {
    this.#emit = emit
  }

  get count(): number {
    return this.#calls.length
  }

  /** Answers the piece as a careful server would have sent it. */
  take(piece: ToolCallPiece): { index: number; id: string; text: string } {
    const call = this.#callOf(piece)
    const { name } = piece
    const text = newArguments(piece, call)
    if (piece.id && !call.announced && !this.#calls.some(({ id }) => id === piece.id)) call.id = piece.id
    if (name) call.name = name
    if (piece.extra) call.extra = piece.extra
    if (text) {
      call.pendingArguments += text
      call.allArguments += text
      call.mayBeComplete = text.trimEnd().endsWith('}')
    }
    if (call.name) this.#announce(call)
    return { index: call.index, id: call.id, text }
  }

  takeFromText(name: string, args: unknown): void {
    const call = this.#add(FIRST_INDEX_IN_TEXT + this.#calls.length, `synth_${shortUuid()}`)
    call.name = name
    call.pendingArguments = call.allArguments = JSON.stringify(args)
    this.#announce(call)
  }

  /** At the end of the stream: reports also a call that never got a name. */
  announceAll(): void {
    for (const call of this.#inOrder()) this.#announce(call)
  }

  /** In the order in which they are to run. */
  list(): { index: number; call: StoredToolCall }[] {
    return this.#inOrder().map(({ index, id, name, allArguments, extra }) => ({
      index,
      call: {
        id,
        type: 'function',
        function: { name: name || 'tool', arguments: allArguments },
        ...(extra && { extra_content: extra }),
      },
    }))
  }

  #inOrder() {
    return this.#calls.toSorted((one, other) => one.index - other.index)
  }

  #callOf(piece: ToolCallPiece): StreamedToolCall {
    const index = piece.index ?? null
    const known = index === null ? this.#findWithoutIndex(piece.id) : this.#byServerIndex.get(index)
    if (known && !beginsAnother(piece, known)) return known
    const isFree = index !== null && !this.#calls.some((call) => call.index === index)
    const next = Math.max(-1, ...this.#calls.map((call) => call.index)) + 1
    const call = this.#add(isFree ? index : next, `call_${shortUuid()}`)
    if (index !== null) this.#byServerIndex.set(index, call)
    return call
  }

  #findWithoutIndex(id: string | undefined): StreamedToolCall | undefined {
    return id ? this.#calls.find((call) => call.id === id) : this.#calls.at(-1)
  }

  #add(index: number, id: string): StreamedToolCall {
    const call: StreamedToolCall = {
      index,
      id,
      name: '',
      pendingArguments: '',
      allArguments: '',
      mayBeComplete: false,
      announced: false,
    }
    this.#calls.push(call)
    return call
  }

  #announce(call: StreamedToolCall) {
    if (!call.announced) {
      call.announced = true
      this.#emit({ type: 'tool_call', toolName: call.name || 'tool', toolId: call.id, index: call.index })
    }
    if (call.pendingArguments) {
      this.#emit({ type: 'tool_call_update', toolId: call.id, partialInput: call.pendingArguments })
      call.pendingArguments = ''
    }
  }
}

/** Whether a piece that names a tool again, on an index that is taken, is the first one of another call. */
function beginsAnother({ id, name, text }: ToolCallPiece, known: StreamedToolCall): boolean {
  if (!name || !known.name || id === known.id) return false
  if (!known.allArguments) return Boolean(id) && name !== known.name
  return Boolean(id || text) && known.mayBeComplete && parseToolArguments(known.allArguments) !== undefined
}

/** Some servers send the whole call again at its end, and others write the object as a text once more. */
function newArguments({ text }: ToolCallPiece, { allArguments, mayBeComplete }: StreamedToolCall): string {
  const isWhole = mayBeComplete && /^\s*\{/.test(text) && parseToolArguments(text) !== undefined
  if (isWhole && parseToolArguments(allArguments)) return ''
  const inner = !allArguments && text.startsWith('"') ? parseJson(text) : undefined
  return isText(inner) && parseToolArguments(inner) ? inner : text
}

/** With its hyphens, the id would be longer than the 40 characters that services accept. */
function shortUuid(): string {
  return randomUUID().replaceAll('-', '')
}
