import type { ElementNode, NumberedElement } from './elements.ts'

/** What a person can click, type in or choose. */
const INTERACTIVE_AX_ROLES = new Set([
  'AXButton',
  'AXTextField',
  'AXTextArea',
  'AXCheckBox',
  'AXRadioButton',
  'AXLink',
  'AXMenuItem',
  'AXMenuButton',
  'AXPopUpButton',
  'AXComboBox',
  'AXSlider',
  'AXIncrementor',
  'AXTab',
  'AXDisclosureTriangle',
  'AXSearchField',
  'AXSwitch',
  'AXColorWell',
])

/** In the order in which the tree is read. The models name an element by its number. */
export function numberInteractiveElements(roots: ElementNode[]): NumberedElement[] {
  const elements: NumberedElement[] = []
  const waiting = roots.toReversed() // a stack, since a tree may be deep
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    const { id, role, name = '', identifier = '', bbox, children = [] } = node
    if (bbox && INTERACTIVE_AX_ROLES.has(role)) {
      elements.push({ num: elements.length + 1, id, role, name, identifier, bbox })
    }
    for (const child of children.toReversed()) waiting.push(child)
  }
  return elements
}
