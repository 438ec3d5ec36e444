/*
 * Lists the paired Bluetooth devices, or connects or disconnects one of them by name, through the
 * program `blueutil`. A call finds the program, checks the request and then reads the list of
 * paired devices, even for a change: the model knows a name, but the program is given an address.
 * Failures of the program come back as an `error` in the answer.
 */
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { textOf } from './argument-values.ts'
import type { ToolExecutors } from './define-tools.ts'

const LIST_TIMEOUT_MS = 5_000
const CONNECT_TIMEOUT_MS = 15_000
const MAX_MESSAGE_LENGTH = 200
const ACTIONS = ['connect', 'disconnect']

type Device = { name: string; address: string; connected: boolean }

export function createBluetoothTool({ programs }: { programs: Pick<LocalPrograms, 'find' | 'run'> }) {
  // Gives either the outcome with its `output` or an `answer` that the tool can return as it is.
  // The literal `false` lets the compiler tell the two apart after a check of `ok`.
  const run = async (program: string, args: string[], timeoutMs: number) => {
    const outcome = await programs.run(program, args, timeoutMs)
    return outcome.ok ? outcome : { ok: false as const, answer: { error: outcome.error.slice(0, MAX_MESSAGE_LENGTH) } }
  }
  return {
    async bluetooth_devices(args) {
      const action = textOf(args['action']) || 'list'
      const wanted = textOf(args['device_name'])
      const program = programs.find('blueutil')
      if (!program) return { error: 'blueutil not installed. Install it with: brew install blueutil' }
      // A change needs a name. An empty one would be part of every device's name, and the search
      // below would pick the first device.
      if (action !== 'list' && (!ACTIONS.includes(action) || !wanted)) {
        return { error: 'Specify action: "list", "connect", or "disconnect"' }
      }
      const listed = await run(program, ['--paired'], LIST_TIMEOUT_MS)
      if (!listed.ok) return listed.answer
      const devices = listed.output.split('\n').filter(Boolean).map(readDevice)
      if (action === 'list') return { devices }

      // Part of a name is enough, in any case, and the first match in the printed order wins:
      // "pods" finds "AirPods".
      const device = devices.find(({ name }) => name.toLowerCase().includes(wanted.toLowerCase()))
      if (!device) return { error: `No paired device matching "${wanted}" found` }
      const { name, address } = device
      if (!address) return { error: 'Could not find device address' }
      // Only `connect` and `disconnect` get this far, so no other text of the model can become an
      // option of the program.
      const changed = await run(program, [`--${action}`, address], CONNECT_TIMEOUT_MS)
      return changed.ok ? { success: true, action, device: name, address } : changed.answer
    },
  } satisfies ToolExecutors
}

/** `address: 12-34, connected (…), name: "AirPods", …` */
function readDevice(line: string): Device {
  // A line with `address: 12-34, connected (…), name: "AirPods"` gives the address `12-34` and
  // `connected: true`. "not connected" contains "connected" too, hence the second test.
  return {
    name: /name: "([^"]*)"/.exec(line)?.[1] ?? 'Unknown',
    address: /address: ([^,]*)/.exec(line)?.[1]?.trim() ?? '',
    connected: line.includes('connected') && !line.includes('not connected'),
  }
}
