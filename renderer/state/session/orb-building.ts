/**
 * From a wish to an orb. A tab that was marked for it sends its prompts to the model that designs orbs, and not to the main
 * chat engine, for as long as it is in mode `build`.
 */
import type { StoreApi } from 'zustand'
import { CONNECTOR_CATALOG } from '../../../window-bridge/connector-catalog.ts'
import { withoutLineBreaks } from '../../../window-bridge/one-line.ts'
import type { ChatMessage, GeneratedOrb, OrbManifest } from '../../../window-bridge/orbs.ts'
import { sanitizePublicAssistantText } from '../../../window-bridge/public-text.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import { isActiveTabBusy, openPanel } from '../session-selectors.ts'
import type { OrbBuildingActions, SessionState } from '../session-store-types.ts'
import { type SessionTab, sentFiles, type TabMessage } from '../session-tab.ts'
import { answerOf } from './bridge-answer.ts'
import { changeActiveTab, changeTab, findTab, newMessage, type SessionAccess } from './changes.ts'
import { ConversationRules } from './conversation-rules.ts'
import { isStillWanted, type OutgoingPrompt } from './outgoing-prompt.ts'
import { endedRun, withFailure } from './run-state.ts'

/** The chat card opens first, so that the user sees the prompt go. */
const PROMPT_DELAY_MS = 120
/** By which the designing model says that it knows enough. Some print it in bold type, or go on behind it. */
const READY = /^[^\p{L}\p{N}\n]*READY_TO_GENERATE\b[^\p{L}\p{N}\n]*\n?/mu

type Dependencies = {
  tarvio: Pick<
    TarvioBridge,
    'designOrb' | 'generateOrb' | 'endOrbOrder' | 'findFreeOrbId' | 'installOrb' | 'extractFileText'
  >
  persistTabTail: (tabId: string, when?: 'now') => void
  runCompleted: () => void
}

type Reopening = { tarvio: Pick<TarvioBridge, 'listOrbOrders' | 'chatGetConversation'>; sendOrbWish: SendOrbWish }

export function createOrbBuilding(access: SessionAccess, { tarvio, sendOrbWish }: Reopening): OrbBuildingActions {
  const { getState } = access
  return {
    async buildOrb(prompt) {
      const { closeOrbManager, createTab, setAssistantMode, setChatMode, toggleExpanded } = getState()
      closeOrbManager()
      if (isActiveTabBusy(getState())) await createTab() // it would refuse the prompt
      const { chatMode } = getState()
      setAssistantMode('agent')
      setChatMode('build')
      if (!getState().isExpanded) toggleExpanded() // a window with a frame has opened the chat as the list closed
      changeActiveTab(access, ({ messages }) => ({
        orbWishAfter: messages.findLast(({ role }) => role !== 'system')?.id ?? null, // notes come and go
        ...(chatMode !== 'build' && { chatModeBeforeOrb: chatMode }),
      }))
      if (prompt) setTimeout(() => void getState().sendMessage(prompt), PROMPT_DELAY_MS)
    },
    async reopenOrbOrders() {
      for (const { tabId, conversation } of (await answerOf(tarvio.listOrbOrders())) ?? []) {
        const stored = await answerOf(tarvio.chatGetConversation(tabId))
        if (!stored) continue
        await getState().resumeSession(tabId, stored.title, stored.folder)
        changeTab(access, tabId, () => ({ status: 'connecting', orbWishAfter: null, lastHandledChatMode: 'build' }))
        if (getState().activeTabId === tabId) getState().setChatMode('build') // others are reopened at the same time
        const before = findTab(access, tabId)
        const message = before?.messages.findLast(({ role }) => role === 'user')
        if (before && message) void sendOrbWish({ before, message }, conversation)
      }
    },
    endOrbWish() {
      const { chatMode, activeTabId } = getState()
      if (chatMode === 'build') endOrbWish(access, activeTabId)
    },
    answerOrbQuestion(isAllowed) {
      const [question, ...others] = getState().orbQuestions
      access.setState({ orbQuestions: others })
      question?.answer(isAllowed)
    },
  }
}

/** A tab that is new, or has no mode of its own yet, would else take over that of the tab which the user has left. */
export function keepBuildingToItsTab({ subscribe, setState }: StoreApi<SessionState>): void {
  subscribe((now, before) => {
    if (now.activeTabId === before.activeTabId || now.chatMode !== 'build') return
    const left = before.tabs.find(({ id }) => id === before.activeTabId)
    const shown = now.tabs.find(({ id }) => id === now.activeTabId)
    if (left?.orbWishAfter === undefined || shown?.orbWishAfter !== undefined) return
    setState({ chatMode: left.chatModeBeforeOrb ?? 'chat' })
  })
}

/** A prompt that was sent before the tab was marked and is sent again is none. */
export function isOrbWish({ chosen, before }: Pick<OutgoingPrompt, 'chosen' | 'before'>): boolean {
  const { orbWishAfter: mark, messages } = before
  return chosen.chatMode === 'build' && (mark === null || messages.some(({ id }) => id === mark))
}

/** With what was ordered already, where a page was loaded anew in the meantime. */
export type SendOrbWish = (
  outgoing: Pick<OutgoingPrompt, 'before' | 'message'>,
  ordered?: ChatMessage[],
) => Promise<void>

export function createSendOrbWish(
  access: SessionAccess,
  { tarvio, persistTabTail, runCompleted }: Dependencies,
): SendOrbWish {
  let lastInstallation: Promise<unknown> = Promise.resolve()
  /** One after the other, or two new orbs could take the same id. */
  function install(orb: GeneratedOrb): Promise<{ manifest: OrbManifest; folder: string }> {
    const installation = lastInstallation.then(async () => {
      const manifest = { ...orb.manifest, id: await tarvio.findFreeOrbId(idFor(orb.manifest)) }
      const { folder } = await tarvio.installOrb({ ...orb, manifest })
      return { manifest, folder }
    })
    lastInstallation = installation.catch(() => {})
    return installation
  }

  /** With the texts of the files that the user has attached. */
  async function toChatMessage(message: TabMessage): Promise<ChatMessage> {
    const files = await Promise.all(
      sentFiles(message).map(async ({ type, name, path }) => {
        const text = type === 'file' && (await answerOf(tarvio.extractFileText(path)))
        const title = `[Attached: ${withoutLineBreaks(name)}${text ? '' : ', which you cannot see'}]`
        return text ? `${title}\n<file_content>\n${withoutClosingTag('file_content', text)}\n</file_content>` : title
      }),
    )
    return { role: message.role as ChatMessage['role'], content: [...files, message.content].join('\n\n') }
  }

  return async (outgoing, ordered) => {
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

    /** Nothing when the model asks the user first, or the user wants no orb any more. */
    const design = async (): Promise<ChatMessage[] | undefined> => {
      tell('Thinking...')
      const wish = await Promise.all(wishOf(findTab(access, tabId)).map(toChatMessage))
      const reply = await tarvio.designOrb(wish)
      if (!isWanted()) return
      const shown = reply.replace(READY, '').trim()
      const isReady = READY.test(reply)
      // Should the app end while the orb is built, the reopened conversation tells that it was interrupted.
      if (shown) showAnswer(access, tabId, shown, { isUnfinished: isReady })
      if (!isReady) {
        end('completed')
        runCompleted()
        return
      }
      persistTabTail(tabId, 'now')
      // Many services refuse a conversation that ends with the assistant.
      return [
        ...wish,
        { role: 'assistant', content: shown || 'I know enough.' },
        { role: 'user', content: 'Build it.' },
      ]
    }

    try {
      const order = ordered ?? (await design())
      if (!order) return
      tell('Building the orb...')
      const orb = await tarvio.generateOrb(order, tabId)
      if (!isWanted()) return
      if (openings(orb.manifest).length > 0) {
        tell('Waiting for confirmation')
        const isAllowed = await askUser(access, orb.manifest)
        if (!isWanted()) return
        if (!isAllowed) {
          tarvio.endOrbOrder(tabId)
          return end('completed', 'The orb was not installed.')
        }
      }
      const { manifest, folder } = await install(orb).finally(() => tarvio.endOrbOrder(tabId))
      if (!isWanted()) return // it is in the list
      // Whoever answers in the tab next is told, and can change the orb as the user wishes.
      const made = newMessage('tool', `${folder}: panel.html, manifest.json, icon.svg, written by ../guide.md`, {
        toolName: 'create_orb',
        toolInput: { name: manifest.name },
        toolStatus: 'completed',
      })
      changeTab(access, tabId, ({ messages }) => ({ messages: [...messages, made] }))
      const { activeTabId } = access.getState()
      const isWaitedFor = tabId === activeTabId && !openPanel(access.getState())
      end('completed', isWaitedFor ? undefined : `${manifest.name} is ready. You find it in the menu under Orbs.`)
      endOrbWish(access, tabId)
      if (isWaitedFor) showOrb(access, manifest)
      runCompleted()
    } catch (error) {
      if (isWanted()) end('failed', `Error: ${errorMessage(error)}`)
    }
  }
}

function wishOf(tab: SessionTab | undefined): TabMessage[] {
  const messages = tab?.messages ?? []
  const since = messages.slice(messages.findIndex(({ id }) => id === tab?.orbWishAfter) + 1)
  const isSaid = (message: TabMessage) => message.content.trim() !== '' || sentFiles(message).length > 0
  const isOfTalk = ({ role }: TabMessage) => role === 'user' || role === 'assistant'
  return since.filter((message) => isOfTalk(message) && isSaid(message))
}

function showAnswer(access: SessionAccess, tabId: string, text: string, fields: Partial<TabMessage>) {
  changeTab(access, tabId, (tab) => {
    const answer = sanitizePublicAssistantText(text, new ConversationRules(access).of(tab))
    return { messages: [...tab.messages, newMessage('assistant', answer, fields)] }
  })
}

/** The model has written its orb's permissions itself, so the user decides on those that open something to it. */
export function openings({ permissions }: OrbManifest): string[] {
  const { connector_access: connectors, screen_access: screen, browser_access: browser } = permissions
  return [
    ...(Array.isArray(connectors) ? connectors.map((id) => `your account at ${connectorName(id)}`) : []),
    ...(screen ? ['what your screen shows'] : []),
    ...(browser ? ['a browser that it drives itself'] : []),
  ]
}

function connectorName(id: unknown): unknown {
  return CONNECTOR_CATALOG.find((connector) => connector.id === id)?.name ?? id
}

function askUser({ setState }: SessionAccess, manifest: OrbManifest): Promise<boolean> {
  return new Promise((answer) => {
    setState(({ orbQuestions }) => ({ orbQuestions: [...orbQuestions, { manifest, answer }] }))
  })
}

/** Letters and digits with hyphens between them. */
function idFor({ id, name }: OrbManifest): string {
  const kebab = (text: string) =>
    text
      .toLowerCase()
      .match(/[a-z0-9]+/g)
      ?.join('-')
  return kebab(id) ?? kebab(name) ?? 'orb'
}

function endOrbWish(access: SessionAccess, tabId: string) {
  const { activeTabId, chatMode, setChatMode } = access.getState()
  const chatModeBefore = findTab(access, tabId)?.chatModeBeforeOrb ?? 'chat'
  changeTab(access, tabId, ({ lastHandledChatMode }) => ({
    orbWishAfter: undefined,
    ...(lastHandledChatMode === 'build' && { lastHandledChatMode: chatModeBefore }), // or the user has chosen another since
  }))
  if (tabId === activeTabId && chatMode === 'build') setChatMode(chatModeBefore)
}

/** In place of the chat card: both do not fit into the window. */
function showOrb({ getState, setState }: SessionAccess, manifest: OrbManifest) {
  setState({ isExpanded: false })
  getState().installOrb({ manifest, installedAt: Date.now(), enabled: true })
  getState().openOrbPanel(manifest.id)
}
