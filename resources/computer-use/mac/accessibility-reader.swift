// Reads the elements of the application in front. Each line of input is answered with them, or with an error.
import AppKit
import ApplicationServices

struct Program: Encodable {
  let pid: pid_t
  let name: String
}

struct Reading: Encodable {
  var app: Program?
  var tree: [Element]?
  var isCut: Bool?
  var error: String?
}

// Holds the place of an element until those below it have been read.
final class Branch {
  let source: AXUIElement
  let id: String
  var element: Element
  var children: [Branch] = []

  init(_ source: AXUIElement, id: String) {
    self.source = source
    self.id = id
    element = describe(source, id: id)
  }

  func whole() -> Element {
    var element = element
    if !children.isEmpty { element.children = children.map { $0.whole() } }
    return element
  }
}

let maxElements = 5_000
let readingTime = 2.0
let ownNames: Set = ["Tarvio", "Electron"]

// The front application isn't asked for at NSWorkspace, which learns of changes only in a program with a run loop.
func findFrontProgram() -> Program? {
  var pids: [pid_t] = []
  if let focused = readAttribute(AXUIElementCreateSystemWide(), "AXFocusedApplication") {
    var pid: pid_t = 0
    if AXUIElementGetPid(focused as! AXUIElement, &pid) == .success { pids.append(pid) }
  }
  let options: CGWindowListOption = [.optionOnScreenOnly, .excludeDesktopElements]
  for window in CGWindowListCopyWindowInfo(options, kCGNullWindowID) as? [[String: Any]] ?? [] {
    guard window[kCGWindowLayer as String] as? Int == 0 else { continue }
    if let pid = window[kCGWindowOwnerPID as String] as? pid_t { pids.append(pid) }
  }
  for pid in pids where pid != getppid() {
    guard let name = NSRunningApplication(processIdentifier: pid)?.localizedName, !ownNames.contains(name) else {
      continue
    }
    return Program(pid: pid, name: name)
  }
  return nil
}

// Level by level, so that of a tree that is too large the upper part is told.
func readTree(of program: Program) -> Reading {
  let application = AXUIElementCreateApplication(program.pid)
  // What is built on Electron tells of its elements only then.
  AXUIElementSetAttributeValue(application, "AXManualAccessibility" as CFString, kCFBooleanTrue)
  let end = Date().addingTimeInterval(readingTime)
  let top = Branch(application, id: "")
  var level = [top]
  var count = 0
  while !level.isEmpty {
    var below: [Branch] = []
    for branch in level {
      for (at, child) in children(of: branch.source, role: branch.element.role).enumerated() {
        guard count < maxElements, Date() < end else {
          return Reading(app: program, tree: top.children.map { $0.whole() }, isCut: true)
        }
        count += 1
        branch.children.append(Branch(child, id: branch.id.isEmpty ? "\(at)" : "\(branch.id).\(at)"))
      }
      below.append(contentsOf: branch.children)
    }
    level = below
  }
  return Reading(app: program, tree: top.children.map { $0.whole() }, isCut: false)
}

@main
enum AccessibilityReader {
  static func main() throws {
    try answerRequests { _ -> Reading in
      guard AXIsProcessTrusted() else { return Reading(error: "Tarvio may not read other applications yet.") }
      guard let program = findFrontProgram() else { return Reading(error: "no window is open") }
      return readTree(of: program)
    }
  }
}
