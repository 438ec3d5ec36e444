/*
 * Opens a real session store on a fake link to the main process, so that tests can script answers,
 * report events and read what was sent. Requests go from the store through the bridge to the link,
 * where the test's answers or the defaults reply. Events take the opposite way and reach the store
 * through `followTabEvents`, whose drawing step the test triggers itself.
 */
import { FakePageLink } from '../../../test/fakes/page-link.ts'
import type { EventOfType, NormalizedEvent } from '../../../window-bridge/chat.ts'
import { createTarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { messageText } from '../session-selectors.ts'
import { createSessionStore } from '../session-store.ts'
import type { TabMessage } from '../session-tab.ts'
import { followTabEvents } from '../tab-events.ts'

/** What the main process answers where a test scripts nothing else. */
const ANSWERS: Record<string, unknown> = {
  'tarvio:prompt': undefined,
  'tarvio:close-tab': undefined,
  'pipedream:list-connected': null,
  'tarvio:set-chat-mode': undefined,
  'tarvio:create-session': undefined,
  'tarvio:delete-session': undefined,
  'tarvio:restore-session': false,
  'tarvio:tab-health': { tabs: [] },
  'tarvio:chat-save-message': undefined,
  'tarvio:chat-save-conversation': undefined,
  'tarvio:chat-get-messages': [],
  'dori:save-selected-model': undefined,
  'dori:check-attachment-support': { supportsVision: true, supportsDocuments: true },
  'dori:claude-code-start': { sessionId: 'reuse' },
  'dori:claude-code-send': true,
  'dori:codex-start': { success: true },
  'dori:codex-send': true,
}

/** A page with the session store, whose main process and screen are in the test's hands. */
export function openOverlay(
  answers: Record<string, unknown> = {},
  whenBackendChosen = (): Promise<void> | undefined => undefined,
) {
  const link = new FakePageLink()
  // The test's answers are spread last and so replace the defaults. Each request on a channel gets
  // the same object, not a fresh copy.
  for (const [channel, answer] of Object.entries({ ...ANSWERS, ...answers })) link.answer(channel, () => answer)
  const tarvio = createTarvioBridge(link)
  const store = createSessionStore({
    tarvio,
    // Without an organisation, `sendMessage` skips the request that would set one.
    activeOrgId: () => null,
    runCompleted() {},
    skillChanged() {},
    whenBackendChosen,
  })
  // The callback is kept instead of run, so nothing is drawn until a test asks for it. Only the
  // latest one is held.
  let drawFrame: (() => void) | undefined
  followTabEvents(tarvio, store, (run) => {
    drawFrame = run
  })

  // Looked up at each call, so it follows a change of the active tab. A value kept from an earlier
  // call is an old state.
  const tab = () => store.getState().tabs.find(({ id }) => id === store.getState().activeTabId)!
  const read = (message: TabMessage) => messageText(message)(store.getState())
  return {
    link,
    tarvio,
    store,
    tab,
    /** What the main process reports of the active tab, each in a frame of its own. */
    report(...events: NormalizedEvent[]) {
      for (const event of events) {
        link.push('tarvio:event', tab().id, event)
        drawFrame?.()
      }
    },
    drawFrame: () => drawFrame?.(),
    /** The conversation as the user reads it. */
    shown: () => tab().messages.map((message) => `${message.toolName ?? message.role}: ${read(message)}`),
    // The channel name is cut off and the arguments stay a list: one request with one id reads as
    // `[[id]]`.
    sentOn: (channel: string) => link.sent.filter(([name]) => name === channel).map(([, ...args]) => args),
  }
}

export const say = (text: string): NormalizedEvent => ({ type: 'text_chunk', text })

export const beginRun: NormalizedEvent = {
  type: 'session_init',
  sessionId: 'session',
  tools: [],
  model: 'auto',
  mcpServers: [],
  skills: [],
  version: 'openai-chat-completions',
  isWarmup: false,
}

/**
 * Ends the run that `beginRun` opened; both carry the same session id.
 */
export const completeRun: EventOfType<'task_complete'> = {
  type: 'task_complete',
  result: '',
  costUsd: 0,
  durationMs: 5,
  numTurns: 1,
  usage: { input_tokens: 10 },
  sessionId: 'session',
}

/** Lets requests be answered. */
export const settled = () => new Promise((resolve) => setImmediate(resolve))
