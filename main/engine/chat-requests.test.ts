import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { chat } from '../../test/fakes/outside.ts'
import { strict } from '../../test/fakes/strict-history.ts'
import type { PromptOptions } from '../../window-bridge/chat.ts'
import type { ChannelName } from '../../window-bridge/ipc.ts'
import type { RequestOn } from '../../window-bridge/messages.ts'
import { createAttempt } from '../app/attempt.ts'
import { PageCallRegistry } from '../app/page-calls.ts'
import { TabWork } from '../app/tab-work.ts'
import { answerChatRequests } from './chat-requests.ts'
import { createTestEngine, MODEL, PNG } from './engine-fixture.ts'

const window = {} as AppWindow

async function createChatPage(t: TestContext) {
  const test = await createTestEngine(t)
  const { engine: tarvioEngine, logged } = test
  const pageCalls = new PageCallRegistry()
  const done: string[] = []
  const pushed: unknown[][] = []
  const sessions = (name: string, isRunning: () => boolean) => ({
    hasRunningSession: isRunning,
    endSession: (tabId: string) => void done.push(`end ${name} of ${tabId}`),
    interrupt: (tabId: string) => void done.push(`interrupt ${name} of ${tabId}`),
    isAnswering: () => false,
    questionsOf: () => [],
    answerQuestion: () => false,
  })
  const fail = () => assert.fail('computer use is broken')
  const running = { claude: false, codex: false, gemini: false }
  const tabWork = new TabWork({
    tarvioEngine,
    desktopSafety: { stopAllAutomation: fail },
    orbGeneration: { endOrder: (tabId) => done.push(`end the orb of ${tabId}`) },
    desktopController: { getComputerUseDispatcher: fail },
    claudeCodeManager: sessions('claude', () => running.claude),
    codexManager: {
      ...sessions('codex', () => running.codex),
      interrupt: () => {
        throw new Error('codex is broken')
      },
    },
    geminiManager: sessions('gemini', () => running.gemini),
    ollamaClaudeBridge: sessions('ollama', () => false),
    pushToOverlay: (...push: unknown[]) => void pushed.push(push),
    attempt: createAttempt((line) => logged.push(line)),
  })
  answerChatRequests(pageCalls, {
    tarvioEngine,
    tabWork,
    connectedApps: { refreshConnectedApps: async () => done.push('refresh apps'), getConnectedApps: () => [] },
    logMain: (line) => logged.push(line),
  })
  return {
    ...test,
    done,
    pushed,
    running,
    async ask<Channel extends ChannelName>(channel: Channel, ...args: Parameters<RequestOn<Channel>>) {
      return (await pageCalls.request(window, channel, args)) as Awaited<ReturnType<RequestOn<Channel>>>
    },
    tell: (channel: ChannelName, ...args: unknown[]) => pageCalls.message(window, channel, args),
  }
}

test('a prompt takes along every usable picture and document, in order; a retry takes none', async (t) => {
  const { ask, outside, endedTurns, done } = await createChatPage(t)
  outside.on(MODEL, strict(chat(['Fine.'])))
  const options: PromptOptions = {
    prompt: 'Look',
    model: 'gpt-5.4',
    imageAttachments: [{ name: 'first.png', dataUrl: PNG }],
    attachments: [
      { type: 'document', name: 'a.txt', mimeType: 'text/plain', extractedText: 'letter' },
      { type: 'document', name: 'empty.txt', extractedText: '' },
      { type: 'image', name: 'lost.png' },
      { type: 'image', name: 'second.png', dataUrl: PNG },
    ],
  }
  await ask('tarvio:prompt', { tabId: 'tab', requestId: '1', options })
  await ask('tarvio:retry', { tabId: 'tab', requestId: '2', options })
  const [first, , second] = endedTurns.at(-1)!.session.messages
  assert.partialDeepStrictEqual(first, {
    content: 'Look',
    imageAttachments: [{ name: 'first.png' }, { name: 'second.png' }],
    documentAttachments: [{ name: 'a.txt', extractedText: 'letter' }],
  })
  assert.deepEqual(Object.keys(second!), ['role', 'content', 'timestamp'])
  assert.deepEqual(done, ['refresh apps'])
})

test('a prompt that names no tab or no request is refused before anything is done', async (t) => {
  const { ask, done } = await createChatPage(t)
  const options = { prompt: 'Hello' }
  await assert.rejects(ask('tarvio:prompt', { tabId: '', requestId: '1', options }), /No tabId provided — prompt/)
  await assert.rejects(ask('tarvio:prompt', { tabId: 'tab', requestId: '', options }), /No requestId provided — prompt/)
  await assert.rejects(ask('tarvio:send-message', 'Hello', ''), /No tabId provided — send rejected/)
  assert.deepEqual(done, [])
})

test('Stop ends whatever works for the tab, and one failure holds up none of the rest', async (t) => {
  const { ask, outside, eventsOf, eventsOfType, done, running, pushed, logged } = await createChatPage(t)
  assert.equal(await ask('tarvio:stop-tab', 'tab'), true)
  assert.deepEqual([done.splice(0), pushed], [['end the orb of tab'], []])

  outside.on(MODEL, chat(['Once upon'], { end: 'hang' }))
  const turn = ask('tarvio:send-message', 'A story', 'tab', 'gpt-5.4')
  while (eventsOfType('text_chunk').length === 0) await delay(5)
  Object.assign(running, { claude: true, codex: true, gemini: true })
  await ask('tarvio:abort', 'tab')
  await turn
  assert.deepEqual(done, ['end the orb of tab', 'interrupt claude of tab', 'interrupt gemini of tab'])
  assert.partialDeepStrictEqual(pushed, [['tarvio:event', 'tab', { type: 'task_complete', result: 'Interrupted' }]])
  assert.partialDeepStrictEqual(eventsOf('tab').at(-1), { type: 'error', message: 'Cancelled' })
  assert.ok(logged.some((line) => line.endsWith('codex is broken')))

  const another = ask('tarvio:send-message', 'Another', 'tab')
  const stopped = { ok: true, engineAborts: 1, automationAborts: 0, controlComputerAborted: false }
  assert.deepEqual(await ask('tarvio:stop-automation'), stopped)
  await another
})

test('a tab keeps its conversation until it is reset or closed, and the coding CLIs forget it with the engine', async (t) => {
  const { ask, tell, outside, done } = await createChatPage(t)
  outside.on(MODEL, chat(['Fine.']))
  const conversation = async () => (await ask('tarvio:tab-health')).tabs[0]?.claudeSessionId
  const { tabId } = await ask('tarvio:create-tab')
  const first = await conversation()
  await ask('tarvio:create-session', tabId)
  assert.equal(await conversation(), first)
  await ask('tarvio:send-message', 'Hello', tabId, 'gpt-5.4')
  tell('tarvio:reset-tab-session', tabId)
  assert.notEqual(await conversation(), first)
  await ask('tarvio:close-tab', tabId)
  assert.deepEqual((await ask('tarvio:status')).tabs, [])
  const ended = ['claude', 'ollama', 'codex', 'gemini'].map((name) => `end ${name} of ${tabId}`)
  assert.deepEqual(done.toSorted(), [...ended, ...ended].toSorted())
})
