/**
 * From a wish to an orb. A tab that was marked for it sends its prompts to the model that designs orbs, and not to the main
 * chat engine, for as long as it is in mode `build`.
 */
import type { ChatMessage, OrbManifest } from '../../../window-bridge/orbs.ts'
import { sanitizePublicAssistantText } from '../../../window-bridge/public-text.ts'
import { errorMessage, settle } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { isActiveTabBusy } from '../session-selectors.ts'
import type { OrbBuildingActions } from '../session-store-types.ts'
import type { SessionTab, TabMessage } from '../session-tab.ts'
import { changeActiveTab, changeTab, findTab, newMessage, type SessionAccess } from './changes.ts'
import { ConversationRules } from './conversation-rules.ts'
import { isStillWanted, type OutgoingPrompt } from './outgoing-prompt.ts'
import { endedRun, withFailure } from './run-state.ts'

/** The chat card opens first, so that the user sees the prompt go. */
const PROMPT_DELAY_MS = 120
/** By which the designing model says that it knows enough. */
const READY = /^[ \t]*READY_TO_GENERATE[ \t]*$\n?/m

type Dependencies = {
  tarvio: Pick<TarvioBridge, 'designOrb' | 'generateOrb' | 'listOrbs' | 'installOrb'>
  persistTabTail: (tabId: string, when?: 'now') => void
  runCompleted: () => void
}

export function createOrbBuilding(access: SessionAccess): OrbBuildingActions {
  const { getState } = access
  return {
    async buildOrb(prompt) {
      const { isExpanded, closeOrbManager, createTab, setAssistantMode, setChatMode, toggleExpanded } = getState()
      closeOrbManager()
      if (isActiveTabBusy(getState())) await createTab() // it would refuse the prompt
      setAssistantMode('agent')
      setChatMode('build')
      if (!isExpanded) toggleExpanded()
      changeActiveTab(access, ({ messages }) => ({ orbWishAfter: messages.at(-1)?.id ?? null }))
      if (prompt) setTimeout(() => void getState().sendMessage(prompt), PROMPT_DELAY_MS)
    },
    answerOrbQuestion(isAllowed) {
      getState().orbQuestion?.answer(isAllowed)
      access.setState({ orbQuestion: null })
    },
  }
}

/** Undefined for a prompt that is none of an orb. */
export function orbWishOf({ chosen, before }: Pick<OutgoingPrompt, 'chosen' | 'before'>) {
  return chosen.chatMode === 'build' ? before.orbWishAfter : undefined
}

export type SendOrbWish = (outgoing: Pick<OutgoingPrompt, 'before' | 'message'>) => Promise<void>

export function createSendOrbWish(
  access: SessionAccess,
  { tarvio, persistTabTail, runCompleted }: Dependencies,
): SendOrbWish {
  return async (outgoing) => {
    const tabId = outgoing.before.id
    const isWanted = () => isStillWanted(access, outgoing)
    const tell = (currentActivity: string) => changeTab(access, tabId, () => ({ currentActivity }))
    const end = (status: 'completed' | 'failed', note?: string) => {
      changeTab(access, tabId, (tab) => {
        const ended = endedRun(tab, status)
        const isInView = access.getState().isExpanded && access.getState().activeTabId === tabId
        return {
          ...ended,
          ...(note && { messages: withFailure(ended.messages, note) }),
          hasUnread: tab.hasUnread || !isInView,
          askedChatMode: 'build', // the main chat engine has not heard of it
        }
      })
      persistTabTail(tabId, 'now')
    }

    try {
      tell('Thinking...')
      const wish = wishOf(findTab(access, tabId))
      const reply = await tarvio.designOrb(wish)
      if (!isWanted()) return
      const shown = reply.replace(READY, '').trim()
      if (shown) showAnswer(access, tabId, shown)
      if (!READY.test(reply)) {
        end('completed')
        return runCompleted()
      }

      persistTabTail(tabId, 'now')
      tell('Building the orb...')
      const order: ChatMessage[] = [{ role: 'assistant', content: shown || 'I know enough.' }]
      // Many services refuse a conversation that ends with the assistant.
      const orb = await tarvio.generateOrb([...wish, ...order, { role: 'user', content: 'Build it.' }])
      if (!isWanted()) return
      if (openings(orb.manifest).length > 0) {
        tell('Waiting for confirmation')
        if (!(await askUser(access, orb.manifest)) || !isWanted()) return end('completed', 'The orb was not installed.')
      }
      const installed = await settle(tarvio.listOrbs())
      const taken = installed.ok ? installed.value.map(({ id }) => id) : []
      const manifest = { ...orb.manifest, id: freeId(orb.manifest, taken) }
      await tarvio.installOrb({ ...orb, manifest })
      end('completed')
      showOrb(access, tabId, manifest)
      runCompleted()
    } catch (error) {
      if (isWanted()) end('failed', `Error: ${errorMessage(error)}`)
    }
  }
}

function wishOf(tab: SessionTab | undefined): ChatMessage[] {
  const messages = tab?.messages ?? []
  const since = messages.slice(messages.findIndex(({ id }) => id === tab?.orbWishAfter) + 1)
  const isSaid = ({ role, content }: TabMessage) => (role === 'user' || role === 'assistant') && content.trim() !== ''
  return since.filter(isSaid).map(({ role, content }) => ({ role: role as ChatMessage['role'], content }))
}

function showAnswer(access: SessionAccess, tabId: string, text: string) {
  changeTab(access, tabId, ({ messages }) => {
    const answer = sanitizePublicAssistantText(text, new ConversationRules().of(messages))
    return { messages: [...messages, newMessage('assistant', answer)] }
  })
}

/** The model has written its orb's permissions itself, so the user decides on those that open something to it. */
export function openings({ permissions }: OrbManifest): string[] {
  const { connector_access: connectors, screen_access: screen, browser_access: browser } = permissions
  return [
    ...(Array.isArray(connectors) ? connectors.map((id) => `your account at ${id}`) : []),
    ...(screen ? ['what your screen shows'] : []),
    ...(browser ? ['a browser that it drives itself'] : []),
  ]
}

function askUser(access: SessionAccess, manifest: OrbManifest): Promise<boolean> {
  return new Promise((answer) => access.setState({ orbQuestion: { manifest, answer } }))
}

/** Another orb of that id would lose its program, and its data to the new one. */
export function freeId({ id, name }: Pick<OrbManifest, 'id' | 'name'>, taken: readonly string[]): string {
  const kebab = (text: string) =>
    text
      .toLowerCase()
      .match(/[a-z0-9]+/g)
      ?.join('-')
  const wanted = kebab(id) ?? kebab(name) ?? 'orb'
  let free = wanted
  for (let count = 2; taken.includes(free); count++) free = `${wanted}-${count}`
  return free
}

/** In place of the chat card: both do not fit into the window. */
function showOrb(access: SessionAccess, tabId: string, manifest: OrbManifest) {
  const { activeTabId, setChatMode, installOrb, openOrbPanel } = access.getState()
  changeTab(access, tabId, () => ({ orbWishAfter: undefined, lastHandledChatMode: 'chat' }), { isExpanded: false })
  if (tabId === activeTabId) setChatMode('chat')
  installOrb({ manifest, installedAt: Date.now(), enabled: true })
  openOrbPanel(manifest.id)
}
