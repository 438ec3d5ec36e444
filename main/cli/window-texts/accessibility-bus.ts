/** The bus on which programs of a Linux desktop tell what their windows show. */
import type { EventEmitter } from 'node:events'
import type { Message, MessageBus } from '@jellybrick/dbus-next'
import { isNumber, isText } from '../../../window-bridge/shapes.ts'
import { listOf, recordOf } from '../output/cli-line.ts'

/** The program's name on the bus, and the path of the element in it. */
export type ElementAddress = { program: string; path: string }

/**
 * Asking this element for its children yields the programs, which is how listPrograms() uses it.
 */
const ROOT = { program: 'org.a11y.atspi.Registry', path: '/org/a11y/atspi/accessible/root' }
/**
 * Bit 1 of the first state word, so the mask is 2. A word of 3 (bits 0 and 1) counts as active, a
 * word of 1 does not.
 */
const ACTIVE_STATE = 1 << 1
/** Of a text field; more is not shown. */
const READ_CHARACTERS = 200

type Call = ElementAddress & { interface: string; member: string; signature?: string; body?: unknown[] }

export class AccessibilityBus {
  /**
   * The session bus comes first, then the accessibility bus. #call() uses the last one, so the
   * order in which they are pushed decides where a call goes.
   */
  readonly #connections: MessageBus[] = []
  /**
   * Set by open() once the library is loaded. Until then no call can be made.
   */
  #createMessage: ((call: Call) => Message) | undefined

  /** Rejects where the desktop has none. */
  async open(): Promise<void> {
    // Loaded here and not at the top, so that importing this module does not load the library.
    const { Message, sessionBus } = await import('@jellybrick/dbus-next')
    this.#createMessage = ({ program, ...call }) => new Message({ ...call, destination: program })
    const connect = (busAddress?: string) => {
      const connection = sessionBus(busAddress ? { busAddress } : {})
      // Kept before it is connected, so that close() also reaches a connection that has failed or
      // is still pending.
      this.#connections.push(connection)
      return new Promise<void>((resolve, reject) => {
        const events = connection as EventEmitter // the types of the package know no errors
        // An emitter throws an error that nobody listens to. This listener stays after the
        // connection is made, when rejecting has no effect any more.
        events.on('error', reject)
        connection.once('connect', () => resolve())
      })
    }
    await connect()
    const bus = { program: 'org.a11y.Bus', path: '/org/a11y/bus', interface: 'org.a11y.Bus' }
    // The address is asked for while the session bus is still the last connection. Connecting to
    // it then makes the accessibility bus the last, and the later calls go there.
    await connect(String(await this.#call({ ...bus, member: 'GetAddress' })))
  }

  close(): void {
    for (const connection of this.#connections) connection.disconnect()
  }

  listPrograms(): Promise<ElementAddress[]> {
    return this.listChildren(ROOT)
  }

  async listChildren(element: ElementAddress): Promise<ElementAddress[]> {
    // Each child comes as a pair of program name and path. The program can differ from the
    // parent's, as it does under ROOT.
    const children = listOf(await this.#ask(element, 'GetChildren')).map(listOf)
    return children.map(([program, path]) => ({ program: String(program), path: String(path) }))
  }

  async readPid({ program }: ElementAddress): Promise<number> {
    const name = 'org.freedesktop.DBus'
    const address = { program: name, path: '/org/freedesktop/DBus', interface: name }
    // The bus itself is asked, not the program, as it knows which process stands behind a
    // connection name.
    return Number(
      await this.#call({ ...address, member: 'GetConnectionUnixProcessID', signature: 's', body: [program] }),
    )
  }

  async readRole(element: ElementAddress): Promise<string> {
    return String(await this.#ask(element, 'GetRoleName'))
  }

  async isActive(element: ElementAddress): Promise<boolean> {
    const [states] = listOf(await this.#ask(element, 'GetState'))
    return isNumber(states) && (states & ACTIVE_STATE) !== 0
  }

  /** What the program calls the element. */
  async readLabel(element: ElementAddress): Promise<string> {
    // An empty name falls through to the description, which is not asked for otherwise.
    return (
      (await this.#readProperty(element, 'Accessible', 'Name')) ||
      this.#readProperty(element, 'Accessible', 'Description')
    )
  }

  /** What the user has typed or set. */
  async readValue(element: ElementAddress): Promise<string> {
    const interfaces = listOf(await this.#ask(element, 'GetInterfaces'))
    // Text goes before Value: an element that offers both is read by its characters, from offset 0
    // up to 200.
    if (interfaces.includes('org.a11y.atspi.Text')) {
      const range = { interface: 'org.a11y.atspi.Text', signature: 'ii', body: [0, READ_CHARACTERS] }
      return String(await this.#call({ ...element, ...range, member: 'GetText' }))
    }
    return interfaces.includes('org.a11y.atspi.Value') ? this.#readProperty(element, 'Value', 'CurrentValue') : ''
  }

  #ask(element: ElementAddress, member: string) {
    return this.#call({ ...element, interface: 'org.a11y.atspi.Accessible', member })
  }

  async #readProperty(element: ElementAddress, part: string, name: string): Promise<string> {
    const property = { signature: 'ss', body: [`org.a11y.atspi.${part}`, name] }
    const call = { ...element, ...property, interface: 'org.freedesktop.DBus.Properties', member: 'Get' }
    // The property comes wrapped, with its content in "value". A number is turned into text, so a
    // slider at 0 gives "0" and not the empty string that stands for nothing.
    const { value } = recordOf(await this.#call(call))
    return isText(value) || isNumber(value) ? String(value) : ''
  }

  /** All calls used here answer one value. */
  async #call(call: Call): Promise<unknown> {
    const reply = await this.#connections.at(-1)!.call(this.#createMessage!(call))
    return reply?.body[0]
  }
}
