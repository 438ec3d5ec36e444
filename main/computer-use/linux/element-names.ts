/** Elements of Linux programs in the words that macOS has for them, which the models know. */
import { cutText } from '../../cut-text.ts'
import type { AccessibilityBus, ElementAddress, ElementState } from './accessibility-bus.ts'

const MAX_NAME_LENGTH = 200
const ROLES: Record<string, string> = {
  'alert dialog': 'AXDialog',
  button: 'AXButton',
  'check box': 'AXCheckBox',
  'check menu item': 'AXMenuItem',
  'column header': 'AXButton',
  'combo box': 'AXPopUpButton',
  dialog: 'AXDialog',
  'document email': 'AXWebArea',
  'document frame': 'AXWebArea',
  'document web': 'AXWebArea',
  frame: 'AXWindow',
  heading: 'AXHeading',
  icon: 'AXImage',
  image: 'AXImage',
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
  'page tab': 'AXTab',
  'page tab list': 'AXTabGroup',
  'popup menu': 'AXMenu',
  'progress bar': 'AXProgressIndicator',
  'push button': 'AXButton',
  'push button menu': 'AXMenuButton',
  'radio button': 'AXRadioButton',
  'radio menu item': 'AXMenuItem',
  'scroll bar': 'AXScrollBar',
  'scroll pane': 'AXScrollArea',
  separator: 'AXSplitter',
  slider: 'AXSlider',
  'split pane': 'AXSplitGroup',
  static: 'AXStaticText',
  switch: 'AXSwitch',
  table: 'AXTable',
  'table cell': 'AXCell',
  'table column header': 'AXButton',
  'table row': 'AXRow',
  'toggle button': 'AXCheckBox',
  'tool bar': 'AXToolbar',
  'tool tip': 'AXHelpTag',
  tree: 'AXOutline',
  'tree item': 'AXRow',
  'tree table': 'AXOutline',
  viewport: 'AXScrollArea',
  window: 'AXWindow',
}
/** As windows these are dialogs; within one, or in a page, they only arrange or say something. */
const DIALOGS = new Set(['alert', 'color chooser', 'file chooser', 'font chooser'])
/** These hold text that the user types. */
const FIELDS: Record<string, string> = {
  'document text': 'AXTextArea',
  entry: 'AXTextField',
  'password text': 'AXTextField',
  'spin button': 'AXTextField',
  terminal: 'AXTextArea',
  text: 'AXTextArea',
}

export function isField(role: string): boolean {
  return role in FIELDS
}

/** `parentRole` is empty for windows. */
export function findAxRole(role: string, states: Set<ElementState>, parentRole: string): string {
  const field = FIELDS[role]
  if (field && states.has('multi-line')) return 'AXTextArea'
  if (field) return states.has('single-line') ? 'AXTextField' : field
  if (states.has('editable')) return role === 'combo box' ? 'AXComboBox' : 'AXTextArea'
  if (role === 'menu' && parentRole === 'menu bar') return 'AXMenuBarItem'
  if (role === 'menu' && parentRole === 'combo box') return 'AXMenu'
  if (DIALOGS.has(role) && !parentRole) return 'AXDialog'
  return ROLES[role] ?? 'AXGroup'
}

/** Fields often get theirs from a label beside them. */
export async function readElementName(bus: AccessibilityBus, element: ElementAddress, role: string): Promise<string> {
  const label = await bus.readLabel(element)
  if (label || !(isField(role) || role === 'combo box')) return toOneLine(label)
  const labels = await bus.listLabels(element).catch(() => [])
  return toOneLine((await Promise.all(labels.map((beside) => bus.readLabel(beside)))).join(' '))
}

/** Or what a window calls its elements could look like further elements. */
export function toOneLine(text: string): string {
  return cutText(text, MAX_NAME_LENGTH)
    .replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' ')
    .trim()
}
