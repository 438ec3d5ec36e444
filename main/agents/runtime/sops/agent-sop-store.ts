/** The procedures that came with an imported agent. It knows their names, and loads the one that its task asks for. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isText, recordOf } from '../../../../window-bridge/shapes.ts'
import { isFileName } from '../../../files/is-file-name.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
import {
  describeMarkdown,
  findStem,
  listMarkdownFiles,
  type MarkdownFile,
  readMarkdownFile,
  stemFor,
} from '../markdown-files.ts'
import { splitPlainHeader } from '../plain-header.ts'

/** `body` is the text after the header. */
export type AgentSopRecord = MarkdownFile & { description: string; body: string }
export type SopFile = { name: string; content: string }

type Dependencies = {
  /** Called at each use, so that the procedures follow the signed-in account. */
  locateAgentsFolder: () => string
  log: (message: string) => void
}

const isSopFile = recordOf<SopFile>({ name: isText, content: isText })

export class AgentSopStore {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Sorted by name. */
  listAgentSops(agentId: string): AgentSopRecord[] {
    const folder = this.#locateSops(agentId)
    return folder === null ? [] : listMarkdownFiles(folder).map(readSop)
  }

  getAgentSop(agentId: string, name: string): AgentSopRecord | null {
    const folder = this.#locateSops(agentId)
    if (folder === null) return null
    const stem = findStem(name, stemFor(name, 'sop'), (exact) => existsSync(join(folder, `${exact}.md`)))
    const file = stem && readMarkdownFile(folder, `${stem}.md`)
    return file ? readSop(file) : null
  }

  /** Replaces those that are stored under the same names. Answers the ones that were written. */
  writeAgentSopFiles(agentId: string, files: readonly unknown[]): AgentSopRecord[] {
    const folder = this.#locateSops(agentId)
    if (folder === null) return []
    return files.filter(isSopFile).flatMap(({ name, content }) => {
      const filename = `${stemFor(name, 'sop')}.md`
      try {
        writeFileAtomically(join(folder, filename), content)
        const file = readMarkdownFile(folder, filename)
        return file ? [readSop(file)] : []
      } catch (error) {
        this.#dependencies.log(`[agent-sops] ${filename} was not written: ${errorMessage(error)}`)
        return []
      }
    })
  }

  /** null for an id that leads elsewhere. */
  #locateSops(agentId: string): string | null {
    return isFileName(agentId) ? join(this.#dependencies.locateAgentsFolder(), agentId, 'sops') : null
  }
}

function readSop(file: MarkdownFile): AgentSopRecord {
  const { fields, body } = splitPlainHeader(file.content)
  return { ...file, description: describeMarkdown(fields.description, body), body }
}
