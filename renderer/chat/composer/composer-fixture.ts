/*
 * Sets up a composer and a team for tests, with the bridge answered by the test. openComposer
 * joins the bridge and the session store of openOverlay to a storage held in a Map, and adds
 * shortcuts that type and press keys. createTeam lets one zustand store serve as both the chat
 * side and the channel side of a team. Texts to agents and posts to channels land in one list, in
 * the order in which they were sent.
 */
import { create } from 'zustand'
import { createAvailableModels } from '../../state/available-models.ts'
import { openOverlay } from '../../state/session/session-fixture.ts'
import { type ComposerDependencies, createComposer } from './composer.ts'
import type { Team } from './team.ts'

type TeamState = ReturnType<Team['chat']['getState']> & ReturnType<Team['channels']['getState']>

/** A composer above a page whose main process is in the test's hands, and what the page keeps of it. */
export function openComposer(options: Partial<ComposerDependencies> = {}, answers: Record<string, unknown> = {}) {
  // Answers of the test are spread last, so they replace these two where the names are the same.
  const overlay = openOverlay({ 'tarvio:stop-automation': { ok: true }, 'tarvio:stop-tab': true, ...answers })
  const kept = new Map<string, string>()
  const dependencies: ComposerDependencies = {
    tarvio: overlay.tarvio,
    sessions: overlay.store,
    whenBackendChosen: () => undefined,
    models: createAvailableModels(overlay.tarvio),
    // Each call gives a new object over the same map, so what one composer saved is there for the
    // next. A missing key gives null, as in a browser.
    storage: () => ({ getItem: (key) => kept.get(key) ?? null, setItem: (key, value) => void kept.set(key, value) }),
    turnPage: () => false,
    team: createTeam().team,
    listSkills: async () => [],
    ...options,
  }
  const composer = createComposer(dependencies)
  const type = (text: string) => composer.getState().edit(text, text.length)
  const press = (key: string, more: object = {}) =>
    composer.getState().pressKey({
      key,
      code: '',
      keyCode: 0,
      repeat: false,
      isComposing: false,
      shiftKey: false,
      ctrlKey: false,
      metaKey: false,
      ...more,
    })
  // A reload is a second composer over the same storage and sessions; the first one stays
  // subscribed beside it.
  return { ...overlay, composer, type, press, reload: () => createComposer(dependencies) }
}

/** A team that notes what is sent to it. Its channel takes posts until `refuses` is set. */
export function createTeam(chosen: Partial<TeamState> = {}) {
  const sent: string[] = []
  const state = create<TeamState>((set) => ({
    chatTarget: null,
    selectedChannelId: null,
    replyingTo: null,
    clearChatTarget: () => set({ chatTarget: null }),
    clearChannelSelection: () => set({ selectedChannelId: null }),
    clearReplyingTo: () => set({ replyingTo: null }),
    sendAgentMessage: (prompt) => void sent.push(prompt),
    channels: [{ id: 'c1', name: 'general', topic: null, orgId: 'o1' }],
    membersByChannel: {},
    loadMembers: async () => {},
    ...chosen,
  }))
  const team = {
    refuses: false,
    chat: state,
    channels: state,
    getActiveOrgId: () => 'o1',
    // Devops has no organisation, and getOrgs doesn't know o2, so the list of agents has to name
    // both cases in its own words.
    listAgents: async () => [
      { id: 'a1', name: 'Devops', orgId: null },
      { id: 'a2', name: 'Ops Lead', orgId: 'o2' },
      { id: 'a3', name: 'Scout', orgId: 'o1' },
      { id: 'a4', name: 'Opal', orgId: 'o2' },
    ],
    getOrgs: async () => [{ id: 'o1', name: 'Northwind' }],
    async channelsPostMessage({ body }: { body: string }) {
      // Thrown before the push, so a refused post never shows up in `sent`.
      if (team.refuses) throw new Error('channel not found')
      return sent.push(body)
    },
    publishLocalChannelMessagePosted() {},
  }
  return { team, sent }
}
