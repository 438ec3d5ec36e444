/** The bus on which programs of a Linux desktop tell what their windows show, and are asked to press and fill it. */
import type { EventEmitter } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import type { MessageBus, Variant } from '@jellybrick/dbus-next'
import { isNumber, isText } from '../../../window-bridge/shapes.ts'
import type { ElementBox } from '../desktop/elements.ts'

/** The program's name on the bus, and the path of the element in it. */
export type ElementAddress = { program: string; path: string }
export type ElementState = keyof typeof STATE_BITS

const PROGRAM_PATH = '/org/a11y/atspi/accessible/root'
const ROOT = { program: 'org.a11y.atspi.Registry', path: PROGRAM_PATH }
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
  visible: 30,
  /** It makes its children only when somebody asks for them. */
  'manages-descendants': 31,
} as const
/** Of what stands in an element; more is not shown. */
const SHOWN_CHARACTERS = 2_000
const TO_THE_END = -1
const POINTS_OF_SCREEN = 0
/** A program that has stopped would never tell its name. */
const NAME_TIMEOUT_MS = 500
const FIELD_ROLES = new Set(['entry', 'text', 'text box'])
const PASSWORD_ROLE = 40
const LABELLED_BY = 2
/** Stands in a text where it holds an element, which is told by itself. */
const ELEMENT_WITHIN = '\uFFFC'
const GTK4_CLASS = /^(Gtk|Adw)[A-Z][A-Za-z]+$/
const NOBODY = '/org/a11y/atspi/null'

type Call = ElementAddress & { interface: string; member: string; signature?: string; body?: unknown[] }

export class AccessibilityBus {
  readonly #areOfGtk4 = new Map<string, Promise<boolean>>()
  #opening: Promise<void> | undefined
  #package: typeof import('@jellybrick/dbus-next') | undefined
  /** The bus of the whole session, and the one that programs share for this purpose. */
  #session: MessageBus | undefined
  #shared: MessageBus | undefined

  /**
   * Does nothing when it is open. Rejects where the desktop has none, or not yet. Without an address the bus of the session is
   * that of the environment.
   */
  open(sessionBus?: string): Promise<void> {
    this.#opening ??= this.#open(sessionBus).catch((error) => {
      this.#opening = undefined
      throw error
    })
    return this.#opening
  }

  async #open(sessionBus?: string): Promise<void> {
    this.#package = await import('@jellybrick/dbus-next')
    this.#session = await this.#connect(sessionBus)
    const call = { ...STATUS, interface: 'org.a11y.Bus', member: 'GetAddress' }
    this.#shared = await this.#connect(String(await this.#callOn(this.#session, call)))
  }

  close(): void {
    this.#session?.disconnect()
    this.#shared?.disconnect()
  }

  /** Many programs tell of their elements only while somebody has asked for it. Answers whether somebody had. */
  async askForElements(isAsked: boolean): Promise<boolean> {
    const property = ['org.a11y.Status', 'IsEnabled']
    const call = { ...STATUS, interface: PROPERTIES }
    const before = await this.#callOn(this.#session, { ...call, member: 'Get', signature: 'ss', body: property })
    const body = [...property, new this.#package!.Variant('b', isAsked)]
    await this.#callOn(this.#session, { ...call, member: 'Set', signature: 'ssv', body })
    return (before as Variant).value === true
  }

  listPrograms(): Promise<ElementAddress[]> {
    return this.listChildren(ROOT)
  }

  /** Programs in a sandbox have another number here, and are found by their name. */
  async findProgram(pid: number, name = ''): Promise<ElementAddress | undefined> {
    const programs = await this.listPrograms()
    const pids = await Promise.all(programs.map((program) => this.readPid(program).catch(() => null)))
    const program = programs[pids.indexOf(pid)]
    if (program || !name) return program
    const names = await Promise.all(
      programs.map((other) => Promise.race([this.readLabel(other).catch(() => ''), wait(NAME_TIMEOUT_MS, '')])),
    )
    return programs[names.findIndex((other) => other.toLowerCase() === name.toLowerCase())]
  }

  /** Chromium and what is built on it tell of a window's elements only after this question. */
  async wake(window: ElementAddress): Promise<void> {
    await this.#ask(window, 'GetAttributes')
  }

  /** What an empty field says of itself. */
  async readPlaceholder(field: ElementAddress): Promise<string> {
    const attributes = (await this.#ask(field, 'GetAttributes')) as Record<string, string>
    return attributes['placeholder-text'] ?? ''
  }

  async listChildren(element: ElementAddress): Promise<ElementAddress[]> {
    const children = (await this.#ask(element, 'GetChildren')) as [string, string][]
    return children.map(([program, path]) => ({ program, path }))
  }

  /** undefined where it has fewer. */
  async findChild(element: ElementAddress, at: number): Promise<ElementAddress | undefined> {
    // It counts others here than in its list.
    if (await this.isOfGtk4(element.program)) return (await this.listChildren(element))[at]
    const call = { interface: 'org.a11y.atspi.Accessible', member: 'GetChildAtIndex', signature: 'i', body: [at] }
    return toAddress(await this.#call({ ...element, ...call }))
  }

  async findPlace(table: ElementAddress, cell: ElementAddress): Promise<{ row: number; column: number }> {
    const at = await this.#ask(cell, 'GetIndexInParent')
    const [row, column] = await Promise.all([
      this.#askTable(table, 'GetRowAtIndex', at),
      this.#askTable(table, 'GetColumnAtIndex', at),
    ])
    return { row: Number(row), column: Number(column) }
  }

  /** `at` is its place among all children of the table. */
  async findCell(table: ElementAddress, { row, column }: { row: number; column: number }) {
    const [cell, at] = await Promise.all([
      this.#askTable(table, 'GetAccessibleAt', row, column),
      this.#askTable(table, 'GetIndexAt', row, column),
    ])
    const element = toAddress(cell)
    return element && { element, at: Number(at) }
  }

  async findColumnHeader(table: ElementAddress, column: number) {
    const element = toAddress(await this.#askTable(table, 'GetColumnHeader', column))
    return element && { element, at: Number(await this.#ask(element, 'GetIndexInParent')) }
  }

  async findParent(element: ElementAddress): Promise<ElementAddress | undefined> {
    const property = { interface: PROPERTIES, member: 'Get', signature: 'ss' }
    const body = ['org.a11y.atspi.Accessible', 'Parent']
    return toAddress(((await this.#call({ ...element, ...property, body })) as Variant).value)
  }

  /** The one that lies there among those below this one. */
  async findAtPoint(element: ElementAddress, x: number, y: number): Promise<ElementAddress | undefined> {
    const call = { interface: 'org.a11y.atspi.Component', member: 'GetAccessibleAtPoint', signature: 'iiu' }
    return toAddress(await this.#call({ ...element, ...call, body: [x, y, POINTS_OF_SCREEN] }))
  }

  listWindows(program: string): Promise<ElementAddress[]> {
    return this.listChildren({ program, path: PROGRAM_PATH })
  }

  isOfGtk4(program: string): Promise<boolean> {
    let answer = this.#areOfGtk4.get(program)
    if (!answer) {
      const address = { program, path: PROGRAM_PATH }
      answer = this.#readProperty(address, 'Application', 'Version').then(
        (version) => version.startsWith('4.'),
        () => false,
      )
      this.#areOfGtk4.set(program, answer)
    }
    return answer
  }

  async readPid({ program }: ElementAddress): Promise<number> {
    const name = 'org.freedesktop.DBus'
    const address = { program: name, path: '/org/freedesktop/DBus', interface: name }
    return Number(
      await this.#call({ ...address, member: 'GetConnectionUnixProcessID', signature: 's', body: [program] }),
    )
  }

  async readRole(element: ElementAddress): Promise<string> {
    const role = String(await this.#ask(element, 'GetRoleName'))
    // GTK 4 and Qt give fields for passwords the name of all others, and the first tells what is in them.
    const isPassword = FIELD_ROLES.has(role) && (await this.#ask(element, 'GetRole')) === PASSWORD_ROLE
    return isPassword ? 'password text' : role
  }

  async readStates(element: ElementAddress): Promise<Set<ElementState>> {
    const [[bits = 0], isOfGtk4] = await Promise.all([
      this.#ask(element, 'GetState') as Promise<number[]>,
      this.isOfGtk4(element.program),
    ])
    const names = Object.keys(STATE_BITS) as ElementState[]
    const states = new Set(names.filter((state) => (bits >>> STATE_BITS[state]) & 1))
    // It has its own words for both.
    if (isOfGtk4 && states.has('visible')) states.add('showing')
    if (isOfGtk4 && states.has('sensitive')) states.add('enabled')
    return states
  }

  /** What the program calls the element. */
  async readLabel(element: ElementAddress): Promise<string> {
    const isOfGtk4 = await this.isOfGtk4(element.program)
    const clean = (text: string) => (isOfGtk4 ? cleanGtk4Name(text) : text)
    return (
      clean(await this.#readProperty(element, 'Accessible', 'Name')) ||
      clean(await this.#readProperty(element, 'Accessible', 'Description'))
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
  async readValue(element: ElementAddress, { isWhole = false } = {}): Promise<string> {
    const interfaces = await this.#listInterfaces(element)
    const hasNumber = interfaces.includes('Value')
    // In a page sliders have a text too, which is empty. The number of a cell is 0 for every text in it.
    const isSetByNumber = hasNumber && !['spin button', 'table cell'].includes(await this.readRole(element))
    if (interfaces.includes('Text') && !isSetByNumber) {
      const text = await (isWhole ? this.#readText(element, 0, TO_THE_END) : this.#readShownText(element))
      return text.replaceAll(ELEMENT_WITHIN, '')
    }
    return hasNumber ? this.#readProperty(element, 'Value', 'CurrentValue') : ''
  }

  /** Of a long text, what stands around the caret: there it is read and written. */
  async #readShownText(element: ElementAddress): Promise<string> {
    const readNumber = async (name: string) => Number(await this.#readProperty(element, 'Text', name))
    const [count, caret] = await Promise.all([readNumber('CharacterCount'), readNumber('CaretOffset')])
    const start = Math.max(0, Math.min(caret - SHOWN_CHARACTERS / 2, count - SHOWN_CHARACTERS))
    const end = Math.min(start + SHOWN_CHARACTERS, count)
    const before = start > 0 ? `[${start} characters before] ` : ''
    const after = end < count ? ` [${count - end} characters after]` : ''
    return before + (await this.#readText(element, start, end)) + after
  }

  async #readText(element: ElementAddress, start: number, end: number): Promise<string> {
    const range = { interface: 'org.a11y.atspi.Text', signature: 'ii', body: [start, end] }
    return String(await this.#call({ ...element, ...range, member: 'GetText' }))
  }

  /** An asterisk for each character: whoever has typed a password sees that it is there. */
  async readHiddenValue(element: ElementAddress): Promise<string> {
    const count = Number(await this.#readProperty(element, 'Text', 'CharacterCount'))
    return '*'.repeat(Math.min(Math.max(count, 0), SHOWN_CHARACTERS))
  }

  /** False where it can't be written to. */
  async writeValue(element: ElementAddress, value: string): Promise<boolean> {
    const interfaces = await this.#listInterfaces(element)
    if (interfaces.includes('EditableText')) {
      const contents = { interface: 'org.a11y.atspi.EditableText', signature: 's', body: [value] }
      return (await this.#call({ ...element, ...contents, member: 'SetTextContents' })) === true
    }
    if (!interfaces.includes('Value') || !Number.isFinite(Number.parseFloat(value))) return false
    const number = new this.#package!.Variant('d', Number.parseFloat(value))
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

  /**
   * On a line of its own. When a press opens a dialog, programs often answer nothing more on the line over which it came, until
   * that is closed.
   */
  async act(element: ElementAddress, action: number): Promise<boolean> {
    const call = { ...element, interface: 'org.a11y.atspi.Action', member: 'DoAction', signature: 'i', body: [action] }
    const line = await this.#openLine(element).catch(() => undefined)
    try {
      return (await this.#callOn(line ?? this.#shared, call)) === true
    } finally {
      line?.disconnect()
    }
  }

  /** undefined where the program has only the shared bus. */
  async #openLine({ program }: ElementAddress): Promise<MessageBus | undefined> {
    const application = { program, path: PROGRAM_PATH, interface: 'org.a11y.atspi.Application' }
    const address = await this.#call({ ...application, member: 'GetApplicationBusAddress' })
    // Other kinds of addresses can start programs.
    return isText(address) && /^unix:(path|abstract)=[^;]*$/.test(address) ? this.#connect(address) : undefined
  }

  async #listInterfaces(element: ElementAddress): Promise<string[]> {
    const interfaces = (await this.#ask(element, 'GetInterfaces')) as string[]
    return interfaces.map((name) => name.replace('org.a11y.atspi.', ''))
  }

  #ask(element: ElementAddress, member: string) {
    return this.#call({ ...element, interface: 'org.a11y.atspi.Accessible', member })
  }

  #askTable(table: ElementAddress, member: string, ...body: unknown[]) {
    const call = { interface: 'org.a11y.atspi.Table', signature: 'i'.repeat(body.length), body }
    return this.#call({ ...table, ...call, member })
  }

  async #readProperty(element: ElementAddress, part: string, name: string): Promise<string> {
    const property = { signature: 'ss', body: [`org.a11y.atspi.${part}`, name] }
    const { value } = (await this.#call({ ...element, ...property, interface: PROPERTIES, member: 'Get' })) as Variant
    return isText(value) || isNumber(value) ? String(value) : ''
  }

  #call(call: Call): Promise<unknown> {
    return this.#callOn(this.#shared, call)
  }

  /** All calls used here answer one value, or none. */
  async #callOn(connection: MessageBus | undefined, { program, ...call }: Call): Promise<unknown> {
    const reply = await connection!.call(new this.#package!.Message({ ...call, destination: program }))
    return reply?.body[0]
  }

  #connect(busAddress?: string): Promise<MessageBus> {
    const connection = this.#package!.sessionBus(busAddress ? { busAddress } : {})
    return new Promise((resolve, reject) => {
      const events = connection as EventEmitter // the types of the package know no errors
      events.on('error', reject)
      connection.once('connect', () => resolve(connection))
    })
  }
}

/** Often it says a name twice, and in place of a missing one that of its own class. */
function cleanGtk4Name(name: string): string {
  const half = name.length >> 1
  const isDoubled = name.charAt(half) === ' ' && name.slice(0, half) === name.slice(half + 1)
  const single = isDoubled ? name.slice(0, half) : name
  return GTK4_CLASS.test(single) ? '' : single
}

function toAddress(reference: unknown): ElementAddress | undefined {
  const [program, path] = reference as [string, string]
  return path === NOBODY ? undefined : { program, path }
}
