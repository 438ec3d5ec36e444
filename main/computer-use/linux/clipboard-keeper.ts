/** Offers what the user had copied until something else is copied. It outlives the app: else the content would go with it. */
import { json } from 'node:stream/consumers'
import { ClipboardOwner } from './clipboard-owner.ts'
import { connectToX11 } from './x11-connection.ts'

type Legacy = { from: number; content: Record<string, string> }

const { from, content } = (await json(process.stdin)) as Legacy
const x11 = await connectToX11()
x11.onEnd(() => process.exit())
const owner = await ClipboardOwner.open(x11)
const current = await owner.findCurrent() // 0 when the daemon had to go before
if (current && current !== from) process.exit() // something else was copied meanwhile
const decoded = Object.entries(content).map(([kind, data]) => [kind, Buffer.from(data, 'base64')])
await owner.offer(Object.fromEntries(decoded), { lost: () => process.exit() })
