/** The skills of the agents whose drawers were open, how they have changed, and the dialogs in which the user works on them. */
import { create } from 'zustand'
import type { AgentSkillRecord, ListedSkillChange } from '../../../window-bridge/agent-skills.ts'
import type { AgentSkillsBridge } from '../../../window-bridge/agent-skills-bridge.ts'
import type { MarketplaceBridge } from '../../../window-bridge/marketplace-bridge.ts'
import { errorMessage, type Result, settle } from '../../../window-bridge/result.ts'
import type { CliSkill } from '../../../window-bridge/skills.ts'
import { encodingOf } from '../../../window-bridge/text-encoding.ts'
import { buildSkillMarkdown, editableFields, parseUploadedSkill, type SkillFields } from './skill-markdown.ts'

const SHOWN_CHANGES = 50

export type AgentRef = { id: string; name: string }

/**
 * `originalName` is there only when a stored skill is edited; a new one is written without it.
 */
export type SkillDialog = { agent: AgentRef } & (
  | { kind: 'write'; fields: SkillFields; originalName?: string }
  | { kind: 'upload' | 'library' }
)

/**
 * All that a write needs, so that a save held back for the user's decision can be run later
 * without the form.
 */
type SkillSave = {
  agentId: string
  newName: string
  content: string
  /** Under which the skill was stored, if it was. */
  originalName?: string | undefined
  /**
   * Comes from the store's answer when it asks for confirmation, and is sent back with the
   * repeated write.
   */
  token?: string | undefined
}

/** A save that would replace what the agent has improved itself. */
export type EvolvedClobber = {
  skillName: string
  evolvedAt: number | null
  existingVersion: string | null
  save: SkillSave
}

type State = {
  agentSkills: Readonly<Record<string, AgentSkillRecord[]>>
  /** The newest first; absent until they are loaded. */
  changes: Readonly<Record<string, ListedSkillChange[]>>
  /** One at a time. */
  dialog: SkillDialog | null
  dialogError: string | null
  /**
   * Also a lock: while it is true, runSkillSave ignores further saves.
   */
  isSaving: boolean
  /**
   * Set while a save waits for the user, who ends the wait with keepEvolved or takeUpstream.
   */
  evolvedClobber: EvolvedClobber | null
  library: CliSkill[]
  /**
   * Names the library entry whose installation is under way.
   */
  installingSkillName: string | null
}

type Actions = {
  /** With their changes, of which only the latest can be undone. */
  loadAgentSkills(agentId: string): Promise<void>
  openWriteSkillModal(agent: AgentRef): void
  openEditSkillModal(agent: AgentRef, skillName: string): Promise<void>
  openUploadSkillModal(agent: AgentRef): void
  openLibraryPickerModal(agent: AgentRef): Promise<void>
  closeAllSkillModals(): void
  saveSkillFromModal(fields: SkillFields): Promise<void>
  handleSkillFileUpload(file: File): Promise<void>
  installLibrarySkill(entry: CliSkill): Promise<void>
  keepEvolved(): void
  takeUpstream(): Promise<void>
  deleteAgentSkill(agentId: string, name: string): Promise<void>
  /** Answers why it failed. */
  rollback(agentId: string, skillName: string, version: number): Promise<string | null>
}

type Dependencies = {
  bridge: Pick<
    AgentSkillsBridge,
    | 'listAgentSkills'
    | 'addAgentSkill'
    | 'removeAgentSkill'
    | 'guardedSkillWrite'
    | 'listSkillEvolutionChanges'
    | 'rollbackEvolvedSkill'
  > &
    Pick<MarketplaceBridge, 'listSkills' | 'invokeSkill'>
  tellError: (text: string) => void
}

const NO_FIELDS: SkillFields = { name: '', description: '', body: '' }

export function createAgentSkills({ bridge, tellError }: Dependencies) {
  return create<State & Actions>((set, get) => {
    // `isSaving` has to be reset here: a save still running for the dialog before this one finds
    // itself no longer shown and leaves the flag alone.
    const open = (dialog: SkillDialog | null) => set({ dialog, dialogError: null, isSaving: false })

    /** Whoever has gone on to another dialog keeps that. */
    const isShown = (dialog: SkillDialog | null) => dialog !== null && get().dialog === dialog
    // Dialogs are compared by identity, so an error that arrives late is dropped once its dialog
    // was closed or replaced, even by another of the same kind.
    const fail = (dialog: SkillDialog | null, dialogError: string) => {
      if (isShown(dialog)) set({ dialogError })
    }

    // Remembers the dialog it started from, since the user may open another while the write runs.
    // The write itself still goes through then, but its outcome no longer touches the dialog
    // state.
    async function runSkillSave(save: SkillSave) {
      const { dialog } = get()
      if (get().isSaving) return
      set({ isSaving: true, dialogError: null })
      try {
        await writeGuarded(save, dialog)
      } catch (error) {
        fail(dialog, `Failed to save skill: ${errorMessage(error)}`)
      }
      if (isShown(dialog)) set({ isSaving: false })
    }

    // The store answers in one of three ways. A finished write closes the dialog and reloads the
    // skills, a request for confirmation parks the save in `evolvedClobber`, and a refusal shows
    // its error. A rejected call is caught by runSkillSave.
    async function writeGuarded(save: SkillSave, dialog: SkillDialog | null) {
      const { agentId, newName, content, originalName, token } = save
      const answer = await bridge.guardedSkillWrite(agentId, newName, content, 'user-edit', token)
      if (answer.ok) {
        // Renaming is a write under the new name followed by removing the old one, in that order,
        // so a failed write loses nothing. A change from Notes to notes removes nothing, because
        // on some disks that would delete the file just written.
        if (originalName !== undefined && !isStoredAs(answer.skill, originalName)) {
          await bridge.removeAgentSkill(agentId, originalName)
        }
        if (isShown(dialog)) set({ dialog: null, evolvedClobber: null })
        await get().loadAgentSkills(agentId)
      } else if (answer.needsConfirmation) {
        const { evolvedAt, existingVersion, confirmationToken } = answer
        // The same save with the token added, so that takeUpstream can repeat it as confirmed.
        const pending = { ...save, token: confirmationToken }
        if (isShown(dialog)) set({ evolvedClobber: { skillName: newName, evolvedAt, existingVersion, save: pending } })
      } else {
        fail(dialog, `Failed to save skill: ${answer.error ?? 'unknown'}`)
      }
    }

    /** Replaces a skill of the same name; the store keeps its text. */
    async function addSkill(dialog: SkillDialog, fields: SkillFields) {
      // Errors are not caught here; both callers turn them into the dialog's error. The skills are
      // reloaded before the dialog closes, so the list behind it is already up to date.
      await bridge.addAgentSkill(dialog.agent.id, fields.name, buildSkillMarkdown(fields))
      await get().loadAgentSkills(dialog.agent.id)
      if (isShown(dialog)) open(null)
    }

    return {
      agentSkills: {},
      changes: {},
      dialog: null,
      dialogError: null,
      isSaving: false,
      evolvedClobber: null,
      library: [],
      installingSkillName: null,

      async loadAgentSkills(agentId) {
        // Both are asked for at once and settled separately, so a failure of one still leaves the
        // other's answer usable.
        const [skills, changes] = await Promise.all([
          settle(bridge.listAgentSkills(agentId)),
          settle(bridge.listSkillEvolutionChanges(agentId, SHOWN_CHANGES)),
        ])
        // State is read again after the wait, so lists that were loaded for other agents in the
        // meantime are kept.
        set({
          agentSkills: { ...get().agentSkills, [agentId]: listIn(skills) },
          changes: { ...get().changes, [agentId]: listIn(changes) },
        })
      },

      openWriteSkillModal: (agent) => open({ kind: 'write', agent, fields: NO_FIELDS }),
      async openEditSkillModal(agent, skillName) {
        await get().loadAgentSkills(agent.id) // the agent may have improved it since
        // If the loading failed the list is empty, no skill is found and no dialog opens.
        const skill = get().agentSkills[agent.id]?.find(({ name }) => name === skillName)
        if (!skill || get().dialog) return // while this took long, the user has opened another
        open({ kind: 'write', agent, fields: editableFields(skill), originalName: skill.name })
      },
      openUploadSkillModal: (agent) => open({ kind: 'upload', agent }),
      async openLibraryPickerModal(agent) {
        const dialog: SkillDialog = { kind: 'library', agent }
        // Opened before the library is loaded, so the user need not wait for it. The same object
        // is kept for `fail`, which then reaches this opening of the dialog only.
        open(dialog)
        const answer = await settle(bridge.listSkills())
        set({ library: answer.ok && Array.isArray(answer.value) ? answer.value : [] })
        if (!answer.ok) fail(dialog, `Failed to load skill library: ${answer.error}`)
      },
      closeAllSkillModals: () => open(null),

      // Checks the form, then either writes at once or asks first. Name and description must hold
      // more than spaces, and the name is stored trimmed.
      async saveSkillFromModal(fields) {
        const { dialog, agentSkills } = get()
        if (dialog?.kind !== 'write') return
        const newName = fields.name.trim()
        if (!newName) return set({ dialogError: 'Skill name is required' })
        if (!fields.description.trim()) {
          const error = 'Description is required — this is what the agent uses to decide if the skill applies'
          return set({ dialogError: error })
        }
        const agentId = dialog.agent.id
        const { originalName } = dialog
        const save = { agentId, newName, content: buildSkillMarkdown(fields), originalName }
        // The name the form opened with, to tell whether the user has changed it.
        const skillName = dialog.fields.name
        const original = agentSkills[agentId]?.find(({ name }) => name === originalName)
        // An unchanged name goes straight to the guarded write, which can ask by itself. Renaming
        // a skill the agent has improved is asked about here, because the write under the new name
        // would be followed by removing the improved one. A new skill has no original and is
        // written directly.
        if (newName === skillName || original?.origin !== 'evolved') return runSkillSave(save)
        const { evolvedAt = null, version = null } = original
        // This save carries no token yet, so once the user agrees the store may still ask for its
        // own confirmation.
        set({ dialogError: null, evolvedClobber: { skillName, evolvedAt, existingVersion: version, save } })
      },
      async handleSkillFileUpload(file) {
        const { dialog } = get()
        if (dialog?.kind !== 'upload') return
        set({ dialogError: null })
        // The ending may be in any case, so NOTES.MD is accepted.
        if (!/\.md$/i.test(file.name)) return fail(dialog, 'Only .md files are supported. Zip support coming later.')
        try {
          const bytes = new Uint8Array(await file.arrayBuffer())
          // The encoding is worked out from the bytes, as an uploaded file need not be UTF-8.
          const fields = parseUploadedSkill(new TextDecoder(encodingOf(bytes)).decode(bytes))
          if (!fields.description) {
            const error =
              'Uploaded .md file must contain a `description:` in the YAML frontmatter so the agent knows when to use it.'
            return fail(dialog, error)
          }
          // A file that names no skill lends its own name: Review.md becomes Review.
          await addSkill(dialog, { ...fields, name: fields.name || file.name.replace(/\.md$/i, '') })
        } catch (error) {
          fail(dialog, `Failed to upload skill: ${errorMessage(error)}`)
        }
      },
      // Adds a library skill to the dialog's agent under its library name. The text comes from
      // invoking the skill, with the listed content used when that gives null or undefined.
      async installLibrarySkill({ name, description, content }) {
        const { dialog } = get()
        if (dialog?.kind !== 'library') return
        set({ installingSkillName: name, dialogError: null })
        try {
          // As a model gets it, which also learns where the skill's files are.
          const body = (await bridge.invokeSkill(name)) ?? content
          await addSkill(dialog, { name, description, body })
        } catch (error) {
          fail(dialog, `Failed to install "${name}": ${errorMessage(error)}`)
        }
        // Clears only its own mark: if another entry has begun installing meanwhile, that one
        // stays marked.
        if (get().installingSkillName === name) set({ installingSkillName: null })
      },

      // Drops the waiting save but leaves the dialog open.
      keepEvolved: () => set({ evolvedClobber: null }),
      // Runs the waiting save. `evolvedClobber` is not cleared beforehand: a successful write
      // clears it, and a new request for confirmation replaces it with one that has a fresh token.
      async takeUpstream() {
        const { evolvedClobber } = get()
        if (evolvedClobber) await runSkillSave(evolvedClobber.save)
      },

      // Reports through `tellError`, not `dialogError`, since deleting belongs to no skill dialog.
      // After a failure the loaded list stays as it was.
      async deleteAgentSkill(agentId, name) {
        const answer = await settle(bridge.removeAgentSkill(agentId, name))
        if (!answer.ok) return tellError(`Failed to delete skill: ${answer.error}`)
        await get().loadAgentSkills(agentId)
      },
      async rollback(agentId, skillName, version) {
        const answer = await settle(bridge.rollbackEvolvedSkill(agentId, skillName, version))
        // Two failures are told apart: the call itself may fail, or it may succeed and answer that
        // the rollback was refused. Null means it worked, and the skills are then already
        // reloaded.
        if (!answer.ok) return answer.error
        if (!answer.value.ok) return answer.value.error
        await get().loadAgentSkills(agentId)
        return null
      },
    }
  })
}

/**
 * A failed answer and one that is no array both become an empty list, so callers cannot tell a
 * failure from having nothing.
 */
function listIn<Item>(answer: Result<{ value: Item[] }>): Item[] {
  return answer.ok && Array.isArray(answer.value) ? answer.value : []
}

/** The store says under which name it has written a skill. Some disks take large and small letters for the same. */
function isStoredAs(skill: AgentSkillRecord | null, name: string): boolean {
  // When the store returns no skill, the name counts as unchanged, so that writeGuarded removes
  // nothing on a guess.
  return !skill || skill.name.toLowerCase() === name.toLowerCase()
}
