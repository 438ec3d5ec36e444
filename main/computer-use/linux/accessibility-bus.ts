/** The bus on which programs of a Linux desktop tell what their windows show, and are asked to press and fill it. */
import type { EventEmitter } from 'node:events'
import type { Message, MessageBus, Variant } from '@jellybrick/dbus-next'
import { isNumber, isText } from '../../../window-bridge/shapes.ts'
import type { ElementBox } from '../desktop/elements.ts'

/** The program's name on the bus, and the path of the element in it. */
export type ElementAddress = { program: string; path: string }
export type ElementState = keyof typeof STATE_BITS

const ROOT = { program: 'org.a11y.atspi.Registry', path: '/org/a11y/atspi/accessible/root' }
const STATUS = { program: 'org.a11y.Bus', path: '/org/a11y/bus' }
const PROPERTIES = 'org.freedesktop.DBus.Properties'
const STATE_BITS = {
  active: 1,
  checked: 4,
  editable: 7,
  enabled: 8,
  expanded: 10,
  focused: 12,
  'multi-line': 17,
  selected: 23,
  sensitive: 24,
  showing: 25,
  'single-line': 26,
} as const
/** Of a text field; more is not shown. */
const READ_CHARACTERS = 200
const POINTS_OF_SCREEN = 0
const LABELLED_BY = 2
/** Stands in a text where it holds an element, which is told by itself. */
const ELEMENT_WITHIN = '\uFFFC'
const NOBODY = '/org/a11y/atspi/null'

type Call = ElementAddress & { interface: string; member: string; signature?: string; body?: unknown[] }

export class AccessibilityBus {
  readonly #connections: MessageBus[] = []
  #createMessage: ((call: Call) => Message) | undefined
  #createVariant: ((signature: string, value: unknown) => Variant) | undefined

  /** Rejects where the desktop has none. */
  async open(): Promise<void> {
    const { Message, Variant, sessionBus } = await import('@jellybrick/dbus-next')
    this.#createMessage = ({ program, ...call }) => new Message({ ...call, destination: program })
    this.#createVariant = (signature, value) => new Variant(signature, value)
    const connect = (busAddress?: string) => {
      const connection = sessionBus(busAddress ? { busAddress } : {})
      this.#connections.push(connection)
      return new Promise<void>((resolve, reject) => {
        const events = connection as EventEmitter // the types of the package know no errors
        events.on('error', reject)
        connection.once('connect', () => resolve())
      })
    }
    await connect()
    await connect(String(await this.#callOn(0, { ...STATUS, interface: 'org.a11y.Bus', member: 'GetAddress' })))
  }

  close(): void {
    for (const connection of this.#connections) connection.disconnect()
  }

  /** Many programs tell of their elements only while somebody has asked for it. Answers whether somebody had. */
  async askForElements(isAsked: boolean): Promise<boolean> {
    const property = ['org.a11y.Status', 'IsEnabled']
    const call = { ...STATUS, interface: PROPERTIES }
    const before = await this.#callOn(0, { ...call, member: 'Get', signature: 'ss', body: property })
    const body = [...property, this.#createVariant!('b', isAsked)]
    await this.#callOn(0, { ...call, member: 'Set', signature: 'ssv', body })
    return (before as Variant).value === true
  }

  listPrograms(): Promise<ElementAddress[]> {
    return this.listChildren(ROOT)
  }

  async findProgram(pid: number): Promise<ElementAddress | undefined> {
    const programs = await this.listPrograms()
    const pids = await Promise.all(programs.map((program) => this.readPid(program).catch(() => 0)))
    return programs[pids.indexOf(pid)]
  }

  async listChildren(element: ElementAddress): Promise<ElementAddress[]> {
    const children = (await this.#ask(element, 'GetChildren')) as [string, string][]
    return children.map(([program, path]) => ({ program, path }))
  }

  /** undefined where it has fewer. */
  async findChild(element: ElementAddress, at: number): Promise<ElementAddress | undefined> {
    const call = { interface: 'org.a11y.atspi.Accessible', member: 'GetChildAtIndex', signature: 'i', body: [at] }
    return toAddress(await this.#call({ ...element, ...call }))
  }

  /** The one that lies there among those below this one. */
  async findAtPoint(element: ElementAddress, x: number, y: number): Promise<ElementAddress | undefined> {
    const call = { interface: 'org.a11y.atspi.Component', member: 'GetAccessibleAtPoint', signature: 'iiu' }
    return toAddress(await this.#call({ ...element, ...call, body: [x, y, POINTS_OF_SCREEN] }))
  }

  async readPid({ program }: ElementAddress): Promise<number> {
    const name = 'org.freedesktop.DBus'
    const address = { program: name, path: '/org/freedesktop/DBus', interface: name }
    return Number(
      await this.#call({ ...address, member: 'GetConnectionUnixProcessID', signature: 's', body: [program] }),
    )
  }

  async readRole(element: ElementAddress): Promise<string> {
    return String(await this.#ask(element, 'GetRoleName'))
  }

  async readStates(element: ElementAddress): Promise<Set<ElementState>> {
    const [bits = 0] = (await this.#ask(element, 'GetState')) as number[]
    const states = Object.keys(STATE_BITS) as ElementState[]
    return new Set(states.filter((state) => (bits >>> STATE_BITS[state]) & 1))
  }

  /** What the program calls the element. */
  async readLabel(element: ElementAddress): Promise<string> {
    return (
      (await this.#readProperty(element, 'Accessible', 'Name')) ||
      this.#readProperty(element, 'Accessible', 'Description')
    )
  }

  /** The name that its developers gave it; older programs have none. */
  readIdentifier(element: ElementAddress): Promise<string> {
    return this.#readProperty(element, 'Accessible', 'AccessibleId').catch(() => '')
  }

  /** The elements that stand beside it to say what it is. */
  async listLabels({ program, ...element }: ElementAddress): Promise<ElementAddress[]> {
    const relations = (await this.#ask({ program, ...element }, 'GetRelationSet')) as [number, [string, string][]][]
    const [, labels = []] = relations.find(([kind]) => kind === LABELLED_BY) ?? []
    return labels.map(([owner, path]) => ({ program: owner || program, path }))
  }

  async readBox(element: ElementAddress): Promise<ElementBox> {
    const component = { interface: 'org.a11y.atspi.Component', signature: 'u', body: [POINTS_OF_SCREEN] }
    return (await this.#call({ ...element, ...component, member: 'GetExtents' })) as ElementBox
  }

  /** What the user has typed or set. */
  async readValue(element: ElementAddress, characters = READ_CHARACTERS): Promise<string> {
    const interfaces = await this.#listInterfaces(element)
    if (interfaces.includes('Text')) {
      const range = { interface: 'org.a11y.atspi.Text', signature: 'ii', body: [0, characters] }
      const text = String(await this.#call({ ...element, ...range, member: 'GetText' }))
      return text.replaceAll(ELEMENT_WITHIN, '')
    }
    return interfaces.includes('Value') ? this.#readProperty(element, 'Value', 'CurrentValue') : ''
  }

  /** False where it can't be written to. */
  async writeValue(element: ElementAddress, value: string): Promise<boolean> {
    const interfaces = await this.#listInterfaces(element)
    if (interfaces.includes('EditableText')) {
      const contents = { interface: 'org.a11y.atspi.EditableText', signature: 's', body: [value] }
      return (await this.#call({ ...element, ...contents, member: 'SetTextContents' })) === true
    }
    if (!interfaces.includes('Value') || !Number.isFinite(Number.parseFloat(value))) return false
    const number = this.#createVariant!('d', Number.parseFloat(value))
    const property = { signature: 'ssv', body: ['org.a11y.atspi.Value', 'CurrentValue', number] }
    await this.#call({ ...element, ...property, interface: PROPERTIES, member: 'Set' })
    return true
  }

  async focus(element: ElementAddress): Promise<boolean> {
    return (await this.#call({ ...element, interface: 'org.a11y.atspi.Component', member: 'GrabFocus' })) === true
  }

  /** Their names, which are the same in each language. */
  async listActions(element: ElementAddress): Promise<string[]> {
    if (!(await this.#listInterfaces(element)).includes('Action')) return []
    const count = Number(await this.#readProperty(element, 'Action', 'NActions'))
    const call = { ...element, interface: 'org.a11y.atspi.Action', member: 'GetName', signature: 'i' }
    return Promise.all(
      Array.from({ length: count }, async (_, at) => String(await this.#call({ ...call, body: [at] }))),
    )
  }

  async act(element: ElementAddress, action: number): Promise<boolean> {
    const call = { interface: 'org.a11y.atspi.Action', signature: 'i', body: [action] }
    return (await this.#call({ ...element, ...call, member: 'DoAction' })) === true
  }

  async #listInterfaces(element: ElementAddress): Promise<string[]> {
    const interfaces = (await this.#ask(element, 'GetInterfaces')) as string[]
    return interfaces.map((name) => name.replace('org.a11y.atspi.', ''))
  }

  #ask(element: ElementAddress, member: string) {
    return this.#call({ ...element, interface: 'org.a11y.atspi.Accessible', member })
  }

  async #readProperty(element: ElementAddress, part: string, name: string): Promise<string> {
    const property = { signature: 'ss', body: [`org.a11y.atspi.${part}`, name] }
    const { value } = (await this.#call({ ...element, ...property, interface: PROPERTIES, member: 'Get' })) as Variant
    return isText(value) || isNumber(value) ? String(value) : ''
  }

  #call(call: Call): Promise<unknown> {
    return this.#callOn(this.#connections.length - 1, call)
  }

  /** All calls used here answer one value, or none. */
  async #callOn(connection: number, call: Call): Promise<unknown> {
    const reply = await this.#connections[connection]!.call(this.#createMessage!(call))
    return reply?.body[0]
  }
}

function toAddress(reference: unknown): ElementAddress | undefined {
  const [program, path] = reference as [string, string]
  return path === NOBODY ? undefined : { program, path }
}
