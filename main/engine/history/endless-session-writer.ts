/** Started by tests, which kill it while it saves. Prints how many messages are stored. */
import { ChatSessionFileStore } from './chat-session-file-store.ts'

const [root = '', sessionId = ''] = process.argv.slice(2)
const store = new ChatSessionFileStore({ root, log: console.error })
const record = store.loadSessionRecord(sessionId)
const messages = [...(record?.messages ?? [])]
for (;;) {
  const content = `message ${messages.length} ${'x'.repeat((messages.length % 7) * 100_000)}`
  messages.push({ role: messages.length % 2 ? 'assistant' : 'user', content, timestamp: messages.length })
  store.saveSession({ sessionId, projectPath: null, createdAt: 1, updatedAt: Date.now(), model: 'gpt-5.4', messages })
  process.stdout.write(`${messages.length}\n`)
}
