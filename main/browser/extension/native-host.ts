/** What a browser starts for the extension: it tells where the running app listens, until the browser has gone. */
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { type BridgeConfig, readBridgeConfig } from './bridge-config.ts'
import { NativeMessageReader, writeChromeMessage } from './native-messages.ts'

const TRIES = 10
const TRY_AGAIN_MS = 1_000

type Options = { homeFolder: string; input: Readable; output: Writable; log: (message: string) => void }

/** Only messages may go to the output. */
export async function runChromeNativeHost({ homeFolder, input, output, log }: Options): Promise<void> {
  // Aborted once the output fails; the retry loop and the catch below both ask it whether the
  // browser has gone.
  const gone = new AbortController()
  // Without a listener, the error event of a stream would be thrown and end the process.
  output.on('error', (error: NodeJS.ErrnoException) => {
    log(error.code === 'EPIPE' ? 'stdout pipe closed' : `stdout error: ${error.message}`)
    gone.abort()
    // Ends a read that may be pending on a browser which no longer listens.
    input.destroy()
  })
  const read = () => readBridgeConfig(homeFolder, log)
  const answer = (config: BridgeConfig | null, error: string) => {
    const message = config ? { port: config.port, token: config.token } : { error }
    writeChromeMessage(output, { type: 'bridge_config', ...message })
  }

  log('native host starting (config handshake mode)')
  let config = read()
  // The config is read at most ten times: once above, and once after each of the first nine waits.
  for (let attempt = 1; !config && attempt <= TRIES && !gone.signal.aborted; attempt++) {
    log(`bridge config not ready, attempt ${attempt}/${TRIES}`)
    await wait(TRY_AGAIN_MS)
    if (attempt < TRIES) config = read()
  }
  log(config ? `sending bridge config: port=${config.port}` : 'no valid bridge config found')
  answer(config, 'Tarvio is not running. Start Tarvio first.')

  const reader = new NativeMessageReader(input, (error) => writeChromeMessage(output, { type: 'bridge_config', error }))
  try {
    for (let message = await reader.read(); message !== null; message = await reader.read()) {
      // Reads the config afresh for each request, so that an app which has started or changed its
      // port since the first answer is found.
      if (isRecord(message) && message.type === 'get_config') answer(read(), 'Tarvio is not running.')
    }
  } catch (error) {
    // Destroying the input can make the pending read throw; after a failed output that is the
    // expected end, while other errors go to the caller.
    if (!gone.signal.aborted) throw error
  }
}
