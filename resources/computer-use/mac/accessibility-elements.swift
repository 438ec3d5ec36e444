// What the programs that read elements and that press them both know of them.
import ApplicationServices
import Foundation

// As the app knows it. Without children it fits one that is only asked for its state.
struct Element: Encodable {
  let id: String
  let role: String
  let name, identifier: String?
  let states: [String]
  let value: String?
  let isSecure: Bool?
  let bbox: [Int]?
  var children: [Element]?
}

let maxNameLength = 200
let maxValueLength = 2_000
let messagingTimeout: Float = 1
let attributes = [
  "AXRole", "AXSubrole", "AXTitle", "AXDescription", "AXIdentifier", "AXEnabled", "AXFocused", "AXSelected",
  "AXExpanded", "AXPosition", "AXSize", "AXTitleUIElement",
]
let valueRoles: Set = [
  "AXTextField", "AXTextArea", "AXComboBox", "AXSearchField", "AXPopUpButton", "AXSlider", "AXIncrementor",
  "AXLevelIndicator", "AXProgressIndicator", "AXStaticText", "AXCheckBox", "AXRadioButton", "AXSwitch",
]
let checkableRoles: Set = ["AXCheckBox", "AXRadioButton", "AXSwitch"]
let quietRoles: Set = [
  "AXApplication", "AXWindow", "AXSheet", "AXDialog", "AXGroup", "AXSplitGroup", "AXScrollArea", "AXToolbar",
  "AXSplitter", "AXStaticText", "AXImage", "AXHeading", "AXList", "AXTabGroup", "AXWebArea", "AXMenuBar",
]

func readAttribute(_ element: AXUIElement, _ attribute: String) -> AnyObject? {
  var value: CFTypeRef?
  guard AXUIElementCopyAttributeValue(element, attribute as CFString, &value) == .success else { return nil }
  return value
}

// Closed menus have their items too, but nobody sees them.
func children(of element: AXUIElement, role: String) -> [AXUIElement] {
  if role == "AXMenuBarItem" && readAttribute(element, "AXSelected") as? Bool != true { return [] }
  return readAttribute(element, "AXChildren") as? [AXUIElement] ?? []
}

func describe(_ element: AXUIElement, id: String) -> Element {
  // One question for all: each costs a journey to the other program.
  var answers: CFArray?
  AXUIElementCopyMultipleAttributeValues(element, attributes as CFArray, AXCopyMultipleAttributeOptions(), &answers)
  var known: [String: AnyObject] = [:]
  for (attribute, answer) in zip(attributes, answers as? [AnyObject] ?? []) { known[attribute] = answer }
  let role = known["AXRole"] as? String ?? "AXUnknown"
  let isSecure = known["AXSubrole"] as? String == "AXSecureTextField"
  let value = valueRoles.contains(role) && !isSecure ? readAttribute(element, "AXValue") : nil
  // Whoever has typed a password sees that it is there.
  let hiddenLength = isSecure ? readAttribute(element, "AXNumberOfCharacters") as? Int ?? 0 : 0
  let hiddenValue = String(repeating: "*", count: min(max(hiddenLength, 0), 200))
  let text = value.map(textOf) ?? hiddenValue
  let shownValue = role == "AXStaticText" ? toOneLine(text) : shownText(text, of: element)
  var name = toOneLine(known["AXTitle"] as? String ?? "")
  if name.isEmpty { name = toOneLine(known["AXDescription"] as? String ?? "") }
  if name.isEmpty && role == "AXStaticText" { name = shownValue }
  if name.isEmpty, let label = known["AXTitleUIElement"], CFGetTypeID(label) == AXUIElementGetTypeID() {
    name = toOneLine(readAttribute(label as! AXUIElement, "AXValue").map(textOf) ?? "")
  }
  let isCheckable = checkableRoles.contains(role)
  var states: [String] = []
  if known["AXEnabled"] as? Bool == false { states.append("disabled") } else if !quietRoles.contains(role) {
    states.append("enabled")
  }
  if known["AXFocused"] as? Bool == true { states.append("focused") }
  if isCheckable && (value as? NSNumber)?.intValue == 1 { states.append("checked") }
  if known["AXSelected"] as? Bool == true { states.append("selected") }
  if known["AXExpanded"] as? Bool == true { states.append("expanded") }
  let identifier = known["AXIdentifier"] as? String ?? ""
  return Element(
    id: id, role: role, name: name.isEmpty ? nil : name, identifier: identifier.isEmpty ? nil : identifier,
    states: states, value: isCheckable || shownValue.isEmpty || shownValue == name ? nil : shownValue,
    isSecure: isSecure ? true : nil, bbox: boxOf(known["AXPosition"], known["AXSize"]))
}

func boxOf(_ position: AnyObject?, _ size: AnyObject?) -> [Int]? {
  guard let position, let size, CFGetTypeID(position) == AXValueGetTypeID(), CFGetTypeID(size) == AXValueGetTypeID()
  else { return nil }
  var origin = CGPoint.zero
  var extent = CGSize.zero
  guard AXValueGetValue(position as! AXValue, .cgPoint, &origin), AXValueGetValue(size as! AXValue, .cgSize, &extent),
    extent.width > 0, extent.height > 0
  else { return nil }
  return [Int(origin.x), Int(origin.y), Int(extent.width), Int(extent.height)]
}

func textOf(_ value: AnyObject) -> String {
  if let text = value as? String { return text }
  return (value as? NSNumber)?.stringValue ?? ""
}

// Of a long text, what stands around the caret: there it is read and written.
func shownText(_ whole: String, of element: AXUIElement) -> String {
  let text = whole as NSString
  if text.length <= maxValueLength { return whole }
  var selection = CFRange(location: 0, length: 0)
  if let range = readAttribute(element, "AXSelectedTextRange"), CFGetTypeID(range) == AXValueGetTypeID() {
    AXValueGetValue(range as! AXValue, .cfRange, &selection)
  }
  let start = max(0, min(selection.location - maxValueLength / 2, text.length - maxValueLength))
  let shown = text.rangeOfComposedCharacterSequences(for: NSRange(location: start, length: maxValueLength))
  let after = text.length - shown.location - shown.length
  let opening = shown.location > 0 ? "[\(shown.location) characters before] " : ""
  let end = after > 0 ? " [\(after) characters after]" : ""
  return opening + text.substring(with: shown) + end
}

// Or what a window calls its elements could look like further elements.
func toOneLine(_ text: String) -> String {
  let breaks = CharacterSet.newlines.union(.controlCharacters)
  let line = text.prefix(maxNameLength).components(separatedBy: breaks).filter { !$0.isEmpty }.joined(separator: " ")
  return line.trimmingCharacters(in: .whitespaces)
}

// Each line of input is a request, and gets one line back.
func answerRequests<Answer: Encodable>(_ answer: (Data) throws -> Answer) throws {
  AXUIElementSetMessagingTimeout(AXUIElementCreateSystemWide(), messagingTimeout)
  try printLine(["ready": true])
  while let line = readLine() { try printLine(try answer(Data(line.utf8))) }
}

func printLine(_ reply: some Encodable) throws {
  var line = try JSONEncoder().encode(reply)
  line.append(0x0a)
  FileHandle.standardOutput.write(line)
}
