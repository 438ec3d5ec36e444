/** Until when the user has read each channel and each chat with an agent. These times only move forward. */
import type { ChatReadState } from '../../../window-bridge/channels.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

const WRITE_DELAY_MS = 200

type Times = Map<string, number>
type LoadedFile = { path: string; channels: Times; dms: Times }

type Dependencies = {
  /** The file of the mounted account. */
  locateFile: () => string
  /** In a channel. */
  findLastMessageTime: (channelId: string) => number | undefined
  onChange: (state: ChatReadState) => void
  now: () => number
  log: (message: string) => void
}

export class ChatReadStateStore {
  readonly #dependencies: Dependencies
  #file: LoadedFile | undefined
  #pendingWrite: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  get(): ChatReadState {
    const { channels, dms } = this.#loadedFile()
    return { channels: Object.fromEntries(channels), dms: Object.fromEntries(dms) }
  }

  markChannelRead(channelId: string, time = this.#dependencies.now()): void {
    this.#mark(this.#loadedFile().channels, channelId, time)
  }

  markDmRead(agentId: string, time = this.#dependencies.now()): void {
    this.#mark(this.#loadedFile().dms, agentId, time)
  }

  /** For another account. What was not written yet is dropped. */
  reset(): void {
    clearTimeout(this.#pendingWrite)
    this.#pendingWrite = undefined
    this.#file = undefined
  }

  #loadedFile(): LoadedFile {
    this.#file ??= readReadState(this.#dependencies)
    return this.#file
  }

  #mark(times: Times, id: string, time: number) {
    if (time <= (times.get(id) ?? 0)) return
    times.set(id, time)
    this.#pendingWrite ??= setTimeout(() => this.#write(), WRITE_DELAY_MS)
    this.#dependencies.onChange(this.get())
  }

  #write() {
    this.#pendingWrite = undefined
    try {
      writeFileAtomically(this.#loadedFile().path, JSON.stringify(this.get()))
    } catch (error) {
      this.#dependencies.log(`[read-state] not written: ${errorMessage(error)}`)
    }
  }
}

/** What cannot be read counts as nothing read. */
function readReadState({ locateFile, findLastMessageTime, now }: Dependencies): LoadedFile {
  const path = locateFile()
  const file = readJsonFile(path)
  const stored = file.ok && isRecord(file.value) ? file.value : {}
  const time = now()
  return {
    path,
    // What comes next in a channel comes after its last message, also where that lies ahead.
    channels: timesIn(stored['channels'], time, (id) => Math.max(time, findLastMessageTime(id) ?? 0)),
    dms: timesIn(stored['dms'], time, () => time),
  }
}

/** A time that lies ahead, from a wrong clock, would hide all that comes until then. */
function timesIn(value: unknown, now: number, findLatest: (id: string) => number): Times {
  const entries = isRecord(value) ? Object.entries(value) : []
  const times = entries.filter((entry): entry is [string, number] => isNumber(entry[1]))
  return new Map(times.map(([id, time]) => [id, time > now ? Math.min(time, findLatest(id)) : time]))
}
