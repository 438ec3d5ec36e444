// Presses, fills and reads elements of other applications. Each line of input is a request, each answer says what became of it.
import ApplicationServices
import Foundation

struct Request: Decodable {
  let action: String
  let appPid: pid_t
  let elementId, role, title, identifier, value: String?
  let x, y: Double?
}

struct State: Encodable {
  let value: String?
  let enabled, isFocused, isSecure: Bool
  let bbox: [Int]?
}

struct Reply: Encodable {
  var success = true
  var reason: String?
  var state: State?
}

struct Refusal: Error {
  let reason: String
}

let maxSearched = 5_000
let searchTime = 2.0
let fieldRoles: Set = ["AXTextField", "AXTextArea", "AXComboBox", "AXSearchField"]
// A map or drawing would take a press for a click somewhere else in it.
let pressedAnywhere: Set = [
  "AXButton", "AXCheckBox", "AXDisclosureTriangle", "AXLink", "AXMenuBarItem", "AXMenuButton", "AXMenuItem", "AXPopUpButton",
  "AXRadioButton", "AXSwitch",
]

// Another element may stand in its place since the model has seen it.
func findById(_ id: String, in application: AXUIElement, _ request: Request) throws -> AXUIElement {
  var source = application
  for part in id.split(separator: ".", omittingEmptySubsequences: false) {
    let all = readAttribute(source, "AXChildren") as? [AXUIElement] ?? []
    guard let at = Int(part), all.indices.contains(at) else {
      throw Refusal(reason: "stale: there is no element in its place")
    }
    source = all[at]
  }
  let found = describe(source, id: id)
  if let role = request.role, role != found.role || request.title ?? "" != found.name ?? "" {
    throw Refusal(reason: "stale: \(found.role) \"\(found.name ?? "")\" stands in its place")
  }
  return source
}

func findByAttributes(in application: AXUIElement, _ request: Request) throws -> AXUIElement {
  var found: [AXUIElement] = []
  var waiting = [(source: application, role: "AXApplication")]
  var next = 0
  let end = Date().addingTimeInterval(searchTime)
  while next < waiting.count && next < maxSearched && Date() < end {
    let (source, role) = waiting[next]
    next += 1
    for child in children(of: source, role: role) {
      let element = describe(child, id: "")
      let fits =
        (request.role ?? element.role) == element.role && (request.title ?? element.name) == element.name
        && (request.identifier ?? element.identifier) == element.identifier
      if fits { found.append(child) }
      waiting.append((child, element.role))
    }
  }
  guard let first = found.first else { throw Refusal(reason: "no element fits") }
  guard found.count == 1 else { throw Refusal(reason: "\(found.count) elements fit") }
  guard next == waiting.count else { throw Refusal(reason: "others may fit too: there are more than can be read") }
  return first
}

func findElement(in application: AXUIElement, _ request: Request) throws -> AXUIElement {
  if request.action == "getFocusedState" {
    guard let focused = readAttribute(application, "AXFocusedUIElement") else { throw Refusal(reason: "no element fits") }
    return focused as! AXUIElement
  }
  if request.action == "clickAtPosition" {
    var found: AXUIElement?
    AXUIElementCopyElementAtPosition(application, Float(request.x ?? 0), Float(request.y ?? 0), &found)
    guard let found else { throw Refusal(reason: "no element lies there") }
    return found
  }
  if let id = request.elementId { return try findById(id, in: application, request) }
  return try findByAttributes(in: application, request)
}

func setAttribute(_ attribute: String, of element: AXUIElement, to value: CFTypeRef, refusal: String) throws {
  guard AXUIElementSetAttributeValue(element, attribute as CFString, value) == .success else {
    throw Refusal(reason: refusal)
  }
}

func press(_ element: AXUIElement, of application: AXUIElement) throws {
  let described = describe(element, id: "")
  if described.states.contains("disabled") { throw Refusal(reason: "it is disabled") }
  if fieldRoles.contains(described.role) { return try focus(element) }
  let outcome = AXUIElementPerformAction(element, kAXPressAction as CFString)
  if outcome == .success { return }
  guard outcome == .cannotComplete else { throw Refusal(reason: "it can not be pressed") }
  // It was pressed, but the application has not answered, as when it shows a dialog first. Pressed again, it could do it twice.
  while readAttribute(application, "AXRole") == nil { usleep(100_000) }
}

func focus(_ element: AXUIElement) throws {
  try setAttribute("AXFocused", of: element, to: kCFBooleanTrue, refusal: "it does not take the keyboard")
}

func stateOf(_ element: AXUIElement) -> State {
  let described = describe(element, id: "")
  let isSecure = described.isSecure == true
  return State(
    value: isSecure ? nil : readAttribute(element, "AXValue").map(textOf), enabled: !described.states.contains("disabled"),
    isFocused: described.states.contains("focused"), isSecure: isSecure, bbox: described.bbox)
}

func carryOut(_ request: Request) throws -> Reply {
  let application = AXUIElementCreateApplication(request.appPid)
  let element = try findElement(in: application, request)
  switch request.action {
  case "click": try press(element, of: application)
  case "clickAtPosition":
    let role = readAttribute(element, "AXRole") as? String ?? ""
    guard pressedAnywhere.contains(role) else { throw Refusal(reason: "the place within it may matter") }
    try press(element, of: application)
  case "focus": try focus(element)
  case "setValue":
    try setAttribute("AXValue", of: element, to: (request.value ?? "") as CFString, refusal: "it takes no value")
  case "getState", "getFocusedState": return Reply(state: stateOf(element))
  default: throw Refusal(reason: "there is no such action")
  }
  return Reply()
}

@main
enum AccessibilityActions {
  static func main() throws {
    try answerRequests { line -> Reply in
      do {
        return try carryOut(try JSONDecoder().decode(Request.self, from: line))
      } catch let refusal as Refusal {
        return Reply(success: false, reason: refusal.reason)
      } catch {
        return Reply(success: false, reason: error.localizedDescription)
      }
    }
  }
}
