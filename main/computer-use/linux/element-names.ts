/** Elements of Linux programs in the words that macOS has for them, which the models know. */
import { cutText } from '../../cut-text.ts'
import type { AccessibilityBus, ElementAddress, ElementState } from './accessibility-bus.ts'

const MAX_NAME_LENGTH = 200
/** Programs choose the names, which could be those of an object's own parts. */
const tableOf = (roles: Record<string, string>) => new Map(Object.entries(roles))

const ROLES = tableOf({
  'alert dialog': 'AXDialog',
  button: 'AXButton',
  cell: 'AXCell',
  'check box': 'AXCheckBox',
  'check menu item': 'AXMenuItem',
  checkbox: 'AXCheckBox',
  'column header': 'AXButton',
  'combo box': 'AXPopUpButton',
  dialog: 'AXDialog',
  'document email': 'AXWebArea',
  'document frame': 'AXWebArea',
  'document web': 'AXWebArea',
  grid: 'AXTable',
  'grid cell': 'AXCell',
  heading: 'AXHeading',
  icon: 'AXImage',
  image: 'AXImage',
  img: 'AXImage',
  'internal frame': 'AXWindow',
  label: 'AXStaticText',
  'level bar': 'AXLevelIndicator',
  link: 'AXLink',
  list: 'AXList',
  'list box': 'AXList',
  'list item': 'AXRow',
  menu: 'AXMenuItem',
  'menu bar': 'AXMenuBar',
  'menu item': 'AXMenuItem',
  'menu item checkbox': 'AXMenuItem',
  'menu item radio': 'AXMenuItem',
  'page tab': 'AXTab',
  'page tab list': 'AXTabGroup',
  'popup menu': 'AXMenu',
  'progress bar': 'AXProgressIndicator',
  'push button': 'AXButton',
  'push button menu': 'AXMenuButton',
  radio: 'AXRadioButton',
  'radio button': 'AXRadioButton',
  'radio menu item': 'AXMenuItem',
  row: 'AXRow',
  'scroll bar': 'AXScrollBar',
  'scroll pane': 'AXScrollArea',
  separator: 'AXSplitter',
  slider: 'AXSlider',
  'split pane': 'AXSplitGroup',
  static: 'AXStaticText',
  switch: 'AXSwitch',
  tab: 'AXTab',
  'tab list': 'AXTabGroup',
  table: 'AXTable',
  'table cell': 'AXCell',
  'table column header': 'AXButton',
  'table row': 'AXRow',
  'toggle button': 'AXCheckBox',
  'tool bar': 'AXToolbar',
  'tool tip': 'AXHelpTag',
  toolbar: 'AXToolbar',
  tree: 'AXOutline',
  'tree grid': 'AXOutline',
  'tree item': 'AXRow',
  'tree table': 'AXOutline',
  viewport: 'AXScrollArea',
})
/** Within a window, or in a page, these only arrange or say something. */
const WINDOWS = tableOf({
  alert: 'AXDialog',
  'color chooser': 'AXDialog',
  'file chooser': 'AXDialog',
  'font chooser': 'AXDialog',
  frame: 'AXWindow',
  window: 'AXWindow',
})
/** These hold text that the user types. */
const FIELDS = tableOf({
  'document text': 'AXTextArea',
  entry: 'AXTextField',
  'password text': 'AXTextField',
  'search box': 'AXSearchField',
  'spin button': 'AXTextField',
  terminal: 'AXTextArea',
  text: 'AXTextArea',
  'text box': 'AXTextField',
})

export function isField(role: string): boolean {
  return FIELDS.has(role)
}

/** `parentRole` is empty for windows. */
export function findAxRole(role: string, states: Set<ElementState>, parentRole: string): string {
  const field = FIELDS.get(role)
  if (field && states.has('multi-line')) return 'AXTextArea'
  if (field) return states.has('single-line') ? 'AXTextField' : field
  // Numbered as fields, the cells of a sheet would cover its whole picture.
  if (states.has('editable') && role !== 'table cell') return role === 'combo box' ? 'AXComboBox' : 'AXTextArea'
  if (role.startsWith('menu') && parentRole === 'menu bar') return 'AXMenuBarItem'
  if (role === 'menu' && parentRole === 'combo box') return 'AXMenu'
  return (parentRole ? undefined : WINDOWS.get(role)) ?? ROLES.get(role) ?? 'AXGroup'
}

/** Fields often get theirs from a label beside them, or from what stands in them while they are empty. */
export async function readElementName(bus: AccessibilityBus, element: ElementAddress, role: string): Promise<string> {
  const label = await bus.readLabel(element)
  if (label || !(isField(role) || role === 'combo box')) return toOneLine(label)
  const labels = await bus.listLabels(element).catch(() => [])
  const beside = (await Promise.all(labels.map((one) => bus.readLabel(one)))).join(' ')
  return toOneLine(beside || (await bus.readPlaceholder(element).catch(() => '')))
}

/** Or what a window calls its elements could look like further elements. */
export function toOneLine(text: string): string {
  return cutText(text, MAX_NAME_LENGTH)
    .replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' ')
    .trim()
}
