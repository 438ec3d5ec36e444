/** The pages' requests to the CLIs that answer messages from outside. */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import type { AnswerRequest } from '../../app/page-calls.ts'
import { TextChunkPacer } from '../output/text-chunk-pacer.ts'
import type { CliDaemon } from './cli-daemon.ts'

type Dependencies = {
  claudeDaemon: CliDaemon
  codexDaemon: CliDaemon
  geminiDaemon: CliDaemon
  pushToOverlay: PushToPages
  logMain: (message: string) => void
}

export function answerCliDaemonRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { claudeDaemon, codexDaemon, geminiDaemon, pushToOverlay, logMain } = dependencies

  // Makes the handler for one daemon. The events are returned together at the end, and with a
  // tabId they also go to the overlay while the answer is still coming.
  const relay =
    (key: string, daemon: CliDaemon) =>
    async (text: string, sessionId?: string, tabId?: string): Promise<NormalizedEvent[]> => {
      logMain(`IPC ${key}${sessionId ? ` session=${sessionId}` : ''}${tabId ? ` tab=${tabId}` : ''}`)
      // Without a tabId, or with an empty one, there is no pacer and nothing is pushed.
      const pacer = tabId && new TextChunkPacer({ sink: (event) => pushToOverlay('tarvio:event', tabId, event) })
      const events: NormalizedEvent[] = []
      try {
        for await (const event of daemon.send({ text, sessionId })) {
          events.push(event)
          if (pacer) pacer.push(event)
        }
      } finally {
        // In a finally block, so that text the pacer still holds reaches the page even when the
        // daemon throws. It must be flushed before it is disposed of.
        if (pacer) {
          pacer.flush()
          pacer.dispose()
        }
      }
      return events
    }

  // The getter is read inside the callback, so each request learns the state of that moment.
  answer('dori:claude-daemon-status', () => ({ alive: claudeDaemon.isAlive }))
  answer('dori:codex-daemon-status', () => ({ alive: codexDaemon.isAlive }))
  answer('dori:gemini-daemon-status', () => ({ alive: geminiDaemon.isAlive }))
  answer('dori:claude-daemon-send', relay('CLAUDE_DAEMON_SEND', claudeDaemon))
  answer('dori:codex-daemon-send', relay('CODEX_DAEMON_SEND', codexDaemon))
  answer('dori:gemini-daemon-send', relay('GEMINI_DAEMON_SEND', geminiDaemon))
}
