/** The procedures of the departments: markdown files that the user writes, and that all agents of a department are told. */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { SopRecord } from '../../../../window-bridge/sops.ts'
import { isFileName } from '../../../files/is-file-name.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
import {
  joinStem,
  listMarkdownFiles,
  listMarkdownNames,
  type MarkdownFile,
  readMarkdownFile,
} from '../markdown-files.ts'

const ENDING = /\.md$/i

type Dependencies = {
  /** Called at each use, so that the procedures follow the signed-in account. */
  locateDepartmentsFolder: () => string
}

export class SopManager {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Sorted by name. */
  listSOPs(departmentId: string): SopRecord[] {
    const folder = this.#locateSops(departmentId)
    return folder === null ? [] : listMarkdownFiles(folder, ENDING).map(toRecord)
  }

  getSOP(departmentId: string, name: string): SopRecord | null {
    const folder = this.#locateSops(departmentId)
    const file = folder && readMarkdownFile(folder, findFilename(folder, name))
    return file ? toRecord(file) : null
  }

  /** Throws a sentence for the user. */
  createSOP(departmentId: string, name: string, content: string): SopRecord {
    const stem = sopStem(name)
    const path = join(this.#requireSops(departmentId), `${stem}.md`)
    if (existsSync(path)) throw new Error(`SOP "${stem}" already exists in department ${departmentId}`)
    writeFileAtomically(path, content)
    return this.getSOP(departmentId, stem) ?? fail('Failed to read back created SOP')
  }

  /** Creates one that is missing. Throws a sentence for the user. */
  updateSOP(departmentId: string, name: string, content: string): SopRecord {
    const folder = this.#requireSops(departmentId)
    writeFileAtomically(join(folder, findFilename(folder, name)), content)
    return this.getSOP(departmentId, name) ?? fail('Failed to read back updated SOP')
  }

  /** false when there is none. */
  deleteSOP(departmentId: string, name: string): boolean {
    const folder = this.#locateSops(departmentId)
    const path = folder && join(folder, findFilename(folder, name))
    if (!path || !existsSync(path)) return false
    rmSync(path)
    return true
  }

  #requireSops(departmentId: string): string {
    return this.#locateSops(departmentId) ?? fail(`There is no department "${departmentId}"`)
  }

  /** null for an id that leads elsewhere. */
  #locateSops(departmentId: string): string | null {
    return isFileName(departmentId) ? join(this.#dependencies.locateDepartmentsFolder(), departmentId, 'sops') : null
  }
}

/** A file that was made by hand may have a name that none would be stored under. It is listed, so it can be opened, too. */
function findFilename(folder: string, name: string): string {
  const listed = listMarkdownNames(folder, ENDING).find((filename) => filename.replace(ENDING, '') === name)
  return listed ?? `${sopStem(name)}.md`
}

/** The name under which a procedure is stored. */
function sopStem(name: string): string {
  const title = name.trim().replace(ENDING, '')
  const words = title.replace(/[^A-Za-z0-9_ -]/g, '').replace(/\s+/g, '-')
  return joinStem(/[A-Za-z0-9]/.test(words) ? words : '', title, 'untitled')
}

function toRecord({ name, filename, content, size, modifiedAt }: MarkdownFile): SopRecord {
  return { name, filename, content, size, modifiedAt }
}

function fail(message: string): never {
  throw new Error(message)
}
