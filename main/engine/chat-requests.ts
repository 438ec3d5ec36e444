/** The pages' requests about chat tabs. What comes of a prompt reaches them in the tab's events, not in the answers here. */
import { randomUUID } from 'node:crypto'
import type { PromptOptions } from '../../window-bridge/chat.ts'
import type { AnswerRequest, ListenToPages } from '../app/page-calls.ts'
import type { TabWork } from '../app/tab-work.ts'
import type { TarvioEngine } from './tarvio-engine.ts'
import type { Prompt } from './turn/prompt.ts'

type PageCalls = { answer: AnswerRequest; listen: ListenToPages }
type Dependencies = {
  tarvioEngine: Pick<TarvioEngine, 'createSession' | 'deleteSession' | 'sendMessage'>
  tabWork: TabWork
  /** The apps that the user has connected, for the turn that begins. */
  connectedApps: Pick<Prompt, 'refreshConnectedApps' | 'getConnectedApps'>
  logMain: (message: string) => void
}

export function answerChatRequests({ answer, listen }: PageCalls, dependencies: Dependencies): void {
  const { tarvioEngine, tabWork, connectedApps, logMain } = dependencies

  // ---- tabs
  answer('tarvio:create-tab', () => {
    const tabId = randomUUID()
    tarvioEngine.createSession(tabId)
    logMain(`IPC CREATE_TAB → ${tabId}`)
    return { tabId }
  })
  answer('tarvio:create-session', (tabId) => {
    logMain(`IPC CREATE_SESSION: ${tabId}`)
    tarvioEngine.createSession(tabId)
    tabWork.repeatQuestions(tabId)
  })
  listen('tarvio:init-session', (_from, tabId) => {
    logMain(`IPC INIT_SESSION: ${tabId}`)
    tarvioEngine.createSession(tabId)
  })
  answer('tarvio:delete-session', (tabId) => {
    logMain(`IPC DELETE_SESSION: ${tabId}`)
    tarvioEngine.deleteSession(tabId)
  })
  listen('tarvio:reset-tab-session', (_from, tabId) => {
    logMain(`IPC RESET_TAB_SESSION: ${tabId}`)
    tarvioEngine.deleteSession(tabId)
    tarvioEngine.createSession(tabId)
    tabWork.endCliSessions(tabId)
  })
  answer('tarvio:close-tab', async (tabId) => {
    logMain(`IPC CLOSE_TAB: ${tabId}`)
    await tabWork.endCliSessions(tabId)
    tarvioEngine.deleteSession(tabId)
  })
  answer('tarvio:status', () => tabWork.getHealth())
  answer('tarvio:tab-health', () => tabWork.getHealth())

  // ---- prompts; each is answered when its turn has ended
  answer('tarvio:prompt', async ({ tabId, requestId, options }) => {
    if (!tabId) throw new Error('No tabId provided — prompt rejected')
    if (!requestId) throw new Error('No requestId provided — prompt rejected')
    logMain(`IPC PROMPT: tab=${tabId} req=${requestId}`)
    const prompt = { ...readPrompt(options), ...readAttachments(options), ...connectedApps }
    await tarvioEngine.sendMessage({ ...prompt, tabId, requestId })
  })
  answer('tarvio:retry', async ({ tabId, requestId, options }) => {
    logMain(`IPC RETRY: tab=${tabId} req=${requestId}`)
    const { getConnectedApps } = connectedApps
    await tarvioEngine.sendMessage({ ...readPrompt(options), getConnectedApps, tabId, requestId })
  })
  answer('tarvio:send-message', async (text, tabId, model) => {
    if (!tabId) throw new Error('No tabId provided — send rejected')
    logMain(`IPC SEND_MESSAGE: tab=${tabId}`)
    await tarvioEngine.sendMessage({ text, tabId, model })
  })

  // ---- stopping
  answer('tarvio:stop-tab', async (tabId) => {
    logMain(`IPC STOP_TAB: ${tabId}`)
    await tabWork.stopTab(tabId, 'STOP_TAB')
    return true
  })
  answer('tarvio:abort', (tabId) => {
    logMain(`IPC ABORT: ${tabId}`)
    return tabWork.stopTab(tabId, 'ABORT')
  })
  answer('tarvio:stop-automation', () => {
    logMain('IPC STOP_AUTOMATION')
    return tabWork.stopAutomation()
  })

  answer('tarvio:respond-permission', ({ tabId, questionId, optionId }) =>
    tabWork.answerQuestion(tabId, questionId, optionId === 'allow'),
  )

  // ---- what pages still ask though nothing depends on it
  answer('tarvio:cancel', () => false)
  answer('tarvio:set-chat-mode', () => {})
  listen('tarvio:set-permission-mode', () => logMain('IPC SET_PERMISSION_MODE: ignored in OpenAI mode'))
}

function readPrompt({ prompt, model, projectPath, assistantMode, place }: PromptOptions) {
  return { text: prompt, model, projectPath, assistantMode, place }
}

/** Pictures come in two lists, and those without data or text are of no use. */
function readAttachments({
  imageAttachments = [],
  attachments = [],
}: PromptOptions): Pick<Prompt, 'images' | 'documents'> {
  const images = [...imageAttachments]
  const documents: Prompt['documents'] = []
  for (const attachment of attachments) {
    const { name = '' } = attachment
    if (attachment.type === 'image') {
      if (typeof attachment.dataUrl === 'string') images.push({ name, dataUrl: attachment.dataUrl })
    } else if (attachment.extractedText) {
      documents.push({ name, mimeType: attachment.mimeType ?? '', extractedText: attachment.extractedText })
    }
  }
  return { images, documents }
}
