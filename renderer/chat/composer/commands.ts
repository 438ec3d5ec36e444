/** The composer's own commands, such as `/cost`. What they tell stands in the tab. */
import { isChatPickerKind } from '../../../window-bridge/models/model-kinds.ts'
import { cliRouteOf } from '../../state/session/cli-routes.ts'
import { CLEARED_NOTE } from '../../state/session/conversation-digest.ts'
import { activeTab, openPanel } from '../../state/session-selectors.ts'
import { cliOfMode } from '../models/coding-clis.ts'
import { costMessage, HELP_MESSAGE, mcpMessage, modelMessage, type NamedModel } from './command-answers.ts'
import type { ComposerAccess, ComposerDependencies } from './composer.ts'
import { EMPTY_DRAFT } from './draft.ts'
import type { BuiltInCommand, SlashCommand } from './slash-commands.ts'
import type { TypeaheadLists } from './typeahead.ts'

export type CommandActions = {
  chooseCommand(row: SlashCommand): void
  /** Carries out a typed `/model` with a name. */
  switchModel(): Promise<void>
}

/**
 * Matches only when a name follows, so a bare "/model" is left to the command list. The lookahead
 * keeps the name's first letter out of the match, and replacing the match leaves the name and
 * whatever follows it.
 */
const MODEL_SWITCH = /^\s*\/model\s+(?=\S)/i
const MAX_WORDS_OF_NAME = 8

export function isModelSwitch(text: string): boolean {
  return MODEL_SWITCH.test(text)
}

/**
 * Built-in commands read the stores at the moment they run, change them, and answer through tell
 * as a system message in the tab. Picked rows go through chooseCommand; a typed "/model" with a
 * name goes through switchModel.
 */
export function createCommandActions(
  { getState, setState }: ComposerAccess,
  { sessions, models }: Pick<ComposerDependencies, 'sessions' | 'models'>,
  lists: TypeaheadLists,
): CommandActions {
  const currentTab = () => activeTab(sessions.getState())

  function tell(text: string) {
    const { addSystemMessage, toggleExpanded, isExpanded, ...state } = sessions.getState()
    addSystemMessage(text)
    if (!isExpanded && !openPanel(state)) toggleExpanded() // or nobody would see it
  }

  const currentCli = () => cliOfMode(sessions.getState().chatMode)

  /** Those of the coding CLI that answers come first: its plan pays for them. */
  async function knownModels(): Promise<NamedModel[]> {
    await models.getState().refreshAvailableModels() // the list is empty until somebody has asked for it
    const others = models.getState().models.filter(({ kind }) => isChatPickerKind(kind))
    return [...(currentCli()?.models ?? []), ...others]
  }

  function choose(modelId: string) {
    const cli = currentCli()
    if (cli?.models.some(({ id }) => id === modelId)) {
      // The coding CLI's own models are kept under its chosenIn key. preferredModel must be
      // cleared with it, because "/model" reads that one first and would go on marking the old
      // choice.
      sessions.setState({ [cli.chosenIn]: modelId })
      return sessions.getState().setPreferredModel(null)
    }
    sessions.getState().setPreferredModel(modelId)
    const route = cliRouteOf(sessions.getState())
    if (route && route !== 'ollama') sessions.getState().setChatMode('chat') // the coding CLI can't run this model
  }

  // Typed by BuiltInCommand, so a command added there does not compile until it has an entry here.
  const run: Record<BuiltInCommand, () => void> = {
    '/clear'() {
      sessions.getState().clearTab()
      tell(CLEARED_NOTE)
    },
    '/cost': () => tell(costMessage(currentTab()?.lastResult ?? null)),
    async '/model'() {
      const offered = await knownModels()
      // Read after the await, so the answer fits the mode and tab that are active by then.
      const { preferredModel, staticInfo, ...chosen } = sessions.getState()
      const cli = currentCli()
      const tab = currentTab()
      if (tab) tell(modelMessage(offered, preferredModel ?? (cli && chosen[cli.chosenIn]), tab, staticInfo?.version))
    },
    '/mcp'() {
      const tab = currentTab()
      if (tab) tell(mcpMessage(tab))
    },
    '/skills'() {
      setState({ typeahead: lists.commands('/', true) })
      void lists.loadSkills()
    },
    '/help': () => tell(HELP_MESSAGE),
  }

  return {
    chooseCommand(row) {
      const { typeahead } = getState()
      // Has to be worked out before the next line sets typeahead to null. A skill is only written
      // into the emptied draft, for the user to complete; a built-in command runs at once.
      const isSkill = (typeahead?.kind === 'commands' && typeahead.ofSkills) || row.sources !== undefined
      setState({ ...EMPTY_DRAFT, typeahead: null })
      if (isSkill) getState().beginWith(`${row.command} `)
      else run[row.command as BuiltInCommand]()
    },
    async switchModel() {
      const offered = await knownModels()
      // The text is read after the wait, since the user may have typed on or sent the command
      // twice meanwhile.
      const { text, edit } = getState()
      if (!isModelSwitch(text)) return // a second Enter
      const typed = text.replace(MODEL_SWITCH, '')
      const { name, found } = findModel(typed, offered)
      // With "/model qwen3.5 write a poem" and a model of that id, the field keeps "write a poem"
      // with the caret at its start. An unknown name is taken out as well.
      edit(typed.slice(name.length).trimStart(), 0) // it may be a whole prompt
      if (found) choose(found.id)
      const labels = offered.map(({ label }) => label).join(', ')
      const others = labels
        ? `Available: ${labels}`
        : 'There is no other yet; add one in the list of models below the chat.'
      tell(found ? `Model switched to ${found.label}` : `Unknown model "${name}". ${others}`)
    },
  }
}

/** Many names have blanks. So the first word may have others behind it that belong to the name, and the more do, the better. */
function findModel(typed: string, offered: readonly NamedModel[]): { name: string; found?: NamedModel } {
  const [line = ''] = typed.split('\n', 1)
  // Splits before each run of blanks, so "gpt 5 mini" gives "gpt", " 5" and " mini". Joined again
  // they are the exact typed text, which lets the caller use the name's length as an offset.
  const words = line.split(/(?<=\S)(?=\s)/, MAX_WORDS_OF_NAME)
  for (let count = words.length; count > 0; count--) {
    const name = words.slice(0, count).join('')
    const wanted = name.toLowerCase()
    const namesOf = ({ id, label }: NamedModel) => [id.toLowerCase(), label.toLowerCase()]
    // For each length, an exact id or label comes before a partial one: "qwen3" finds the model of
    // that id even if "qwen3.5" stands earlier in the list.
    const found =
      offered.find((model) => namesOf(model).includes(wanted)) ??
      offered.find((model) => namesOf(model).some((known) => known.includes(wanted)))
    if (found) return { name, found }
  }
  // Nothing matched, so just the first word counts as the name and the rest stays in the field as
  // a prompt.
  return { name: words[0]! }
}
