/** Reads what the application in front shows. The helper program `accessibility-reader`, which it launches, stays while it is needed. */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber, isRecord, isText } from '../../../window-bridge/shapes.ts'
import type { AccessibilityReader, AccessibilityReading, ElementNode } from '../desktop/elements.ts'
import { HelperConversation, type HelperConversationDependencies } from './helper-conversation.ts'
import { tidyTree } from './tidy-tree.ts'
import { describeTree } from './tree-text.ts'

/** Other programs work more for it as long as it runs. */
const IDLE_MS = 5 * 60_000
/**
 * The same object is given for each failure, so callers must not change it. They know it by
 * parseOk, as an empty text may also come from a reading that worked.
 */
const NOTHING: AccessibilityReading = {
  llmText: '',
  tree: null,
  nodeCount: 0,
  appPid: null,
  appName: null,
  parseOk: false,
}

type Dependencies = Omit<HelperConversationDependencies, 'name'>

/**
 * Keeps one helper between readings and gives it up after five minutes without a new one.
 */
export class ElementReader implements AccessibilityReader {
  readonly #dependencies: Dependencies
  #helper: HelperConversation | undefined
  #idle: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Failures to start, to answer or to read are logged and end in NOTHING, not in a rejection.
   */
  async readAccessibilityTree(): Promise<AccessibilityReading> {
    clearTimeout(this.#idle)
    // Counted from the beginning of the latest reading. Because of unref() the timer alone does
    // not keep the app running.
    this.#idle = setTimeout(() => this.close(), IDLE_MS).unref()
    this.#helper ??= new HelperConversation({ ...this.#dependencies, name: 'accessibility reader' })
    try {
      await this.#helper.start()
      const answer = await this.#helper.ask({}, 'the accessibility reader has not answered in time')
      // The helper reports its own failures as a member of the answer. Thrown here, they take the
      // same way as a timeout.
      if (answer['error'] !== undefined) throw new Error(String(answer['error']))
      return toReading(answer)
    } catch (error) {
      this.#dependencies.log(`[a11y] Extraction failed: ${errorMessage(error)}`)
      return NOTHING
    }
  }

  /** The next reading starts it again. */
  close(): void {
    clearTimeout(this.#idle)
    this.#helper?.close()
    this.#helper = undefined
  }
}

/**
 * An answer without a list of elements still counts as read: tree is null, nodeCount 0 and parseOk
 * true. The note on a cut tree is added only where there is text to follow.
 */
function toReading({ app, tree, isCut }: Record<string, unknown>): AccessibilityReading {
  const { pid, name } = isRecord(app) ? app : {}
  const nodes = Array.isArray(tree) ? tidyTree(tree as ElementNode[]) : null
  const text = nodes ? describeTree(nodes) : ''
  return {
    llmText: isCut && text ? `${text}\n[There are more elements, which were not read.]` : text,
    tree: nodes,
    nodeCount: nodes ? countNodes(nodes) : 0,
    appPid: isNumber(pid) ? pid : null,
    appName: isText(name) ? name : null,
    parseOk: true,
  }
}

/**
 * Counts descendants as well: a node with two childless children gives 1 + 1 + 1 = 3.
 */
function countNodes(nodes: ElementNode[]): number {
  return nodes.reduce((count, { children = [] }) => count + 1 + countNodes(children), 0)
}
