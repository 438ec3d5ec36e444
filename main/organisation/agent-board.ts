/** The board on which the pages show the agents as cards, in columns that the user arranges. */
import { join } from 'node:path'
import { type BoardColumn, type BoardConfig, isBoardConfig } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { readJsonFile } from '../files/read-json-file.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'

const DEFAULT_BOARD_COLUMNS = ['Active', 'Idle', 'Stopped']

type Dependencies = { locateAgentsFolder: () => string; now: () => number; log: (message: string) => void }

export class AgentBoard {
  readonly #dependencies: Dependencies
  #board = createDefaultBoard()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * A failed read or a value of another shape gives the default board, which reaches the disk only
   * with the next change.
   */
  loadBoardConfig(): void {
    const file = readJsonFile(this.#locate())
    this.#board = file.ok && isBoardConfig(file.value) ? file.value : createDefaultBoard()
  }

  getBoardConfig(): BoardConfig {
    return this.#board
  }

  setBoardConfig(board: BoardConfig): void {
    this.#board = board
    this.#save()
  }

  addColumn(name: string): BoardColumn {
    // "In Review!" becomes "in-review-" and then "in-review"; a name without a-z or digits leaves
    // an empty slug, so the id is a dash and the time.
    const slug = name
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '')
    let time = this.#dependencies.now()
    // Two columns of the same name made in the same millisecond would share an id, so the time is
    // counted up until the id is free.
    while (this.#find(`${slug}-${time.toString(36)}`)) time++
    const column = { id: `${slug}-${time.toString(36)}`, name, agentIds: [] }
    this.#board.columns.push(column)
    this.#save()
    return column
  }

  renameColumn(columnId: string, name: string): void {
    const column = this.#find(columnId)
    if (!column) return
    column.name = name
    this.#save()
  }

  /** Its agents go to the first column that is left. */
  removeColumn(columnId: string): void {
    const column = this.#find(columnId)
    if (!column) return
    this.#board.columns = this.#board.columns.filter((other) => other !== column)
    // Taken after the filter, so removing the first column hands its agents to the former second;
    // with no column left, they are dropped from the board.
    this.#board.columns[0]?.agentIds.push(...column.agentIds)
    this.#save()
  }

  moveAgent(agentId: string, columnId: string, index: number): void {
    this.#takeOff(agentId)
    const column = this.#find(columnId)
    // The index counts the list without the agent, which was taken off before: moving a to 2 in
    // [a, b, c] gives [b, c, a]. Out of range, it goes to the nearest end.
    column?.agentIds.splice(Math.min(Math.max(index, 0), column.agentIds.length), 0, agentId)
    this.#save()
  }

  /** A new agent stands at the end of the first column. */
  addAgent(agentId: string): void {
    // An agent already on the board keeps the column that the user gave it.
    if (this.#board.columns.some(({ agentIds }) => agentIds.includes(agentId))) return
    this.#board.columns[0]?.agentIds.push(agentId)
    this.#save()
  }

  removeAgent(agentId: string): void {
    if (this.#takeOff(agentId)) this.#save()
  }

  /**
   * Clears every column, also of repeated entries, and answers whether the agent stood in one.
   */
  #takeOff(agentId: string): boolean {
    const columns = this.#board.columns.filter(({ agentIds }) => agentIds.includes(agentId))
    for (const column of columns) column.agentIds = column.agentIds.filter((id) => id !== agentId)
    return columns.length > 0
  }

  #find(columnId: string): BoardColumn | undefined {
    return this.#board.columns.find(({ id }) => id === columnId)
  }

  #save() {
    try {
      writeFileAtomically(this.#locate(), JSON.stringify(this.#board, null, 2))
    } catch (error) {
      // The change stays in memory, and the next successful save writes the whole board.
      this.#dependencies.log(`[board] not written: ${errorMessage(error)}`)
    }
  }

  #locate() {
    return join(this.#dependencies.locateAgentsFolder(), 'board.json')
  }
}

/**
 * Built anew for each call, because the methods change columns and their lists in place.
 */
const createDefaultBoard = (): BoardConfig => ({
  columns: DEFAULT_BOARD_COLUMNS.map((name) => ({ id: name.toLowerCase(), name, agentIds: [] })),
})
