/** Notes on disk which coding CLIs run for which process of the app, so that a later start can end what a crash has left. */
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isNumber, isText, recordOf } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

/**
 * The system gives a pid to another process once the first has ended, so the start time goes with
 * it; only the two together tell whether a noted process is still the same one.
 */
type ProcessMark = { pid: number; start: string }
export type ProcessNote = ProcessMark & { label: string; app: ProcessMark }

const markFields = { pid: isNumber, start: isText }
const isProcessNote = recordOf<ProcessNote>({ ...markFields, label: isText, app: recordOf<ProcessMark>(markFields) })

export class ProcessNotes {
  readonly #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  /**
   * There is one file for each pid, so a second note for the same pid replaces the first.
   */
  write(note: ProcessNote): void {
    writeFileAtomically(this.#pathOf(note.pid), JSON.stringify(note))
  }

  remove(pid: number): void {
    rmSync(this.#pathOf(pid), { force: true })
  }

  /**
   * The folder is made first, since listing one that does not exist would throw. A file that can't
   * be read or has another shape is passed over, so one broken note does not hide the others.
   */
  readAll(): ProcessNote[] {
    mkdirSync(this.#folder, { recursive: true })
    const files = readdirSync(this.#folder).filter((name) => name.endsWith('.json'))
    return files.flatMap((name) => {
      const file = readJsonFile(join(this.#folder, name))
      return file.ok && isProcessNote(file.value) ? [file.value] : []
    })
  }

  #pathOf(pid: number) {
    return join(this.#folder, `${pid}.json`)
  }
}
