/** The lists that open above the composer while the user types: whom to mention, or which command to run. */
import { answerOf } from '../../state/session/bridge-answer.ts'
import { type KnownPeople, listMentionItems, type MentionItem } from './mention-items.ts'
import { findActiveTrigger, type MentionRange, type MentionTrigger } from './mentions.ts'
import {
  getFilteredCommandsWithExtras,
  isSlashWord,
  type SkillEntry,
  type SlashCommand,
  toSlashCommand,
} from './slash-commands.ts'
import type { Team } from './team.ts'

/** `index` is the highlighted row, -1 while there is none. The list may have become shorter since. */
export type Typeahead =
  | { kind: 'mentions'; trigger: MentionTrigger; rows: MentionItem[]; index: number }
  | { kind: 'commands'; filter: string; ofSkills: boolean; rows: SlashCommand[]; index: number }
export type TypeaheadRow = Typeahead['rows'][number]

export function highlightedRow({ rows, index }: Typeahead): TypeaheadRow | undefined {
  return rows[Math.min(index, rows.length - 1)]
}

/** Highlights the next or the previous row, round and round. */
export function withNextRow(open: Typeahead, step: 1 | -1): Typeahead {
  const count = open.rows.length
  const from = Math.min(step === 1 ? open.index : Math.max(open.index, 0), count - 1)
  return { ...open, index: count && (from + step + count) % count }
}

export type TypeaheadSources = {
  team: Team
  listSkills: () => Promise<SkillEntry[]>
}

export class TypeaheadLists {
  readonly #sources: TypeaheadSources
  readonly #changed: () => void
  #people: KnownPeople = { agents: [], orgs: [] }
  skills: SkillEntry[] = []

  /** `changed` is called when a list has come or changed; `refresh` then brings it into what is open. */
  constructor(sources: TypeaheadSources, changed: () => void) {
    this.#sources = sources
    this.#changed = changed
    sources.team.channels.subscribe(changed)
  }

  /** What opens, stays or closes after an edit. */
  afterEdit(text: string, caret: number, mentions: readonly MentionRange[], open: Typeahead | null): Typeahead | null {
    const ofSkills = open?.kind === 'commands' && open.ofSkills
    if (isSlashWord(text)) return this.commands(text, ofSkills)
    if (ofSkills && isSlashWord(`/${text}`)) return this.commands(`/${text}`, true) // they are listed over an empty field
    const trigger = findActiveTrigger(text, caret, mentions)
    return trigger && this.mentions(trigger, open)
  }

  /** A slash alone highlights nothing, or Enter after it would clear the conversation. */
  commands(filter: string, ofSkills: boolean): Typeahead {
    const index = filter === '/' && !ofSkills ? -1 : 0
    return this.refresh({ kind: 'commands', filter, ofSkills, rows: [], index })
  }

  mentions(trigger: MentionTrigger, open: Typeahead | null = null): Typeahead {
    if (open?.kind !== 'mentions' || open.trigger.prefix !== trigger.prefix) void this.#loadPeople()
    if (trigger.prefix === '@') this.#loadMembers()
    return this.refresh({ kind: 'mentions', trigger, rows: [], index: 0 })
  }

  refresh(open: Typeahead): Typeahead {
    if (open.kind === 'mentions') {
      return { ...open, rows: listMentionItems(open.trigger, this.#people, this.#sources.team) }
    }
    const skills = open.ofSkills ? this.skills.map(toSlashCommand) : []
    return { ...open, rows: getFilteredCommandsWithExtras(open.filter, skills, open.ofSkills) }
  }

  async loadSkills(): Promise<void> {
    this.skills = (await answerOf(this.#sources.listSkills())) ?? this.skills
    this.#changed()
  }

  async #loadPeople(): Promise<void> {
    const { team } = this.#sources
    const [agents = [], orgs = []] = await Promise.all([answerOf(team.listAgents()), answerOf(team.getOrgs())])
    this.#people = { agents, orgs }
    this.#changed()
  }

  /** Members of the channel that the user writes in are listed first. */
  #loadMembers(): void {
    const { team } = this.#sources
    const channelId = team.chat.getState().selectedChannelId
    if (!channelId) return
    const { membersByChannel, loadMembers } = team.channels.getState()
    if (!membersByChannel[channelId]) void loadMembers(channelId)
  }
}
