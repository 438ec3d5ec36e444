// Moves the pointer, types and takes pictures. Reads commands as lines of JSON and answers each with one line, in their order.
import Carbon.HIToolbox
import CoreGraphics
import Foundation
import ImageIO
import ScreenCaptureKit
import UniformTypeIdentifiers

struct Command: Decodable {
  let action: String
  let x, y, toX, toY: Double?
  let clickType, text, direction: String?
  let keys: [String]?
  let amount: Double?
  let displayId: UInt32?
  let excludeBundleId: String?
  let width, height: Int?
  let regionX, regionY, regionW, regionH: Double?
  let quality: Double?
}

struct Reply: Encodable {
  var ok = true
  var data: String?
  var error: String?
}

struct Failure: Error {
  let reason: String
}

let settleTime: UInt32 = 50_000
let characterTime: UInt32 = 8_000
let dragFrames = 30
let frameTime: UInt32 = 16_667
let maxScrollLines = 100.0

// A key or button that is down when this program ends would stay so: it ends between two commands, texts in the middle.
var isWorking = false
var hasEnded = false

let source = CGEventSource(stateID: .hidSystemState)

// MARK: - pointer

func pointOf(_ x: Double?, _ y: Double?) throws -> CGPoint {
  guard let x, let y, x.isFinite, y.isFinite else { throw Failure(reason: "This is no place on the screen.") }
  return CGPoint(x: x, y: y)
}

func post(_ type: CGEventType, at point: CGPoint, button: CGMouseButton = .left, clicks: Int64 = 1) {
  let event = CGEvent(mouseEventSource: source, mouseType: type, mouseCursorPosition: point, mouseButton: button)
  event?.setIntegerValueField(.mouseEventClickState, value: clicks)
  event?.post(tap: .cghidEventTap)
}

func move(to point: CGPoint) throws {
  post(.mouseMoved, at: point, clicks: 0)
  usleep(settleTime)
  if hasEnded { throw Failure(reason: "It was stopped.") }
}

func click(_ command: Command) throws {
  let point = try pointOf(command.x, command.y)
  try move(to: point)
  switch command.clickType {
  case "right":
    post(.rightMouseDown, at: point, button: .right)
    post(.rightMouseUp, at: point, button: .right)
  case "middle":
    post(.otherMouseDown, at: point, button: .center)
    post(.otherMouseUp, at: point, button: .center)
  default:
    let times: Int64 = command.clickType == "triple" ? 3 : command.clickType == "double" ? 2 : 1
    for time in 1...times {
      post(.leftMouseDown, at: point, clicks: time)
      post(.leftMouseUp, at: point, clicks: time)
    }
  }
}

let wheels: [String: (Int32, Int32)] = ["up": (1, 0), "down": (-1, 0), "left": (0, 1), "right": (0, -1)]

func scroll(_ command: Command) throws {
  try move(to: pointOf(command.x, command.y))
  let lines = Int32(min(max(1, (command.amount ?? 3).rounded()), maxScrollLines))
  guard let (vertical, horizontal) = wheels[command.direction ?? ""] else {
    throw Failure(reason: "Nothing scrolls in this direction.")
  }
  CGEvent(
    scrollWheelEvent2Source: source, units: .line, wheelCount: 2, wheel1: vertical * lines, wheel2: horizontal * lines,
    wheel3: 0)?
    .post(tap: .cghidEventTap)
}

// Slower and slower towards the end, or applications take it for a jump.
func drag(_ command: Command) throws {
  let from = try pointOf(command.x, command.y)
  let to = try pointOf(command.toX, command.toY)
  try move(to: from)
  post(.leftMouseDown, at: from)
  usleep(settleTime)
  for frame in 1...dragFrames where !hasEnded {
    let way = 1 - pow(1 - Double(frame) / Double(dragFrames), 3)
    post(.leftMouseDragged, at: CGPoint(x: from.x + (to.x - from.x) * way, y: from.y + (to.y - from.y) * way))
    usleep(frameTime)
  }
  post(.leftMouseUp, at: hasEnded ? from : to)
}

// MARK: - keys

let modifiers: [String: (code: Int, flag: CGEventFlags)] = [
  "cmd": (kVK_Command, .maskCommand), "command": (kVK_Command, .maskCommand), "meta": (kVK_Command, .maskCommand),
  "super": (kVK_Command, .maskCommand), "win": (kVK_Command, .maskCommand),
  "ctrl": (kVK_Control, .maskControl), "control": (kVK_Control, .maskControl),
  "alt": (kVK_Option, .maskAlternate), "option": (kVK_Option, .maskAlternate), "opt": (kVK_Option, .maskAlternate),
  "shift": (kVK_Shift, .maskShift), "fn": (kVK_Function, .maskSecondaryFn),
]

let namedKeys: [String: Int] = [
  "enter": kVK_Return, "return": kVK_Return, "escape": kVK_Escape, "esc": kVK_Escape, "tab": kVK_Tab,
  "space": kVK_Space, "delete": kVK_Delete, "backspace": kVK_Delete, "forwarddelete": kVK_ForwardDelete,
  "del": kVK_ForwardDelete, "up": kVK_UpArrow, "down": kVK_DownArrow, "left": kVK_LeftArrow, "right": kVK_RightArrow,
  "home": kVK_Home, "end": kVK_End, "pageup": kVK_PageUp, "page_up": kVK_PageUp, "pagedown": kVK_PageDown,
  "page_down": kVK_PageDown, "capslock": kVK_CapsLock, "insert": kVK_Help,
  "f1": kVK_F1, "f2": kVK_F2, "f3": kVK_F3, "f4": kVK_F4, "f5": kVK_F5, "f6": kVK_F6, "f7": kVK_F7, "f8": kVK_F8,
  "f9": kVK_F9, "f10": kVK_F10, "f11": kVK_F11, "f12": kVK_F12,
]

// Where a character lies depends on the layout: Command+Z is another key in Germany.
func findKey(for character: String) -> (code: Int, isShifted: Bool)? {
  guard let layout = TISCopyCurrentASCIICapableKeyboardLayoutInputSource()?.takeRetainedValue(),
    let property = TISGetInputSourceProperty(layout, kTISPropertyUnicodeKeyLayoutData)
  else { return nil }
  let data = Unmanaged<CFData>.fromOpaque(property).takeUnretainedValue() as Data
  return data.withUnsafeBytes { bytes -> (code: Int, isShifted: Bool)? in
    guard let keyboard = bytes.bindMemory(to: UCKeyboardLayout.self).baseAddress else { return nil }
    for isShifted in [false, true] {
      for code in 0..<128 {
        var deadKeys: UInt32 = 0
        var length = 0
        var characters = [UniChar](repeating: 0, count: 4)
        let state = isShifted ? UInt32(shiftKey >> 8) & 0xff : 0
        let outcome = UCKeyTranslate(
          keyboard, UInt16(code), UInt16(kUCKeyActionDown), state, UInt32(LMGetKbdType()),
          OptionBits(kUCKeyTranslateNoDeadKeysMask), &deadKeys, characters.count, &length, &characters)
        if outcome == noErr, String(utf16CodeUnits: characters, count: length) == character {
          return (code, isShifted)
        }
      }
    }
    return nil
  }
}

func post(key code: Int, isDown: Bool, flags: CGEventFlags) {
  let event = CGEvent(keyboardEventSource: source, virtualKey: CGKeyCode(code), keyDown: isDown)
  event?.flags = flags
  event?.post(tap: .cghidEventTap)
}

func press(_ names: [String]) throws {
  var held: [(code: Int, flag: CGEventFlags)] = []
  var struck: [Int] = []
  for name in names {
    let key = name.count == 1 ? name : name.lowercased()
    if let modifier = modifiers[key] {
      held.append(modifier)
    } else if let code = namedKeys[key] {
      struck.append(code)
    } else if let found = findKey(for: key) {
      if found.isShifted { held.append((kVK_Shift, .maskShift)) }
      struck.append(found.code)
    } else {
      throw Failure(reason: "There is no key \"\(name)\".")
    }
  }
  var flags: CGEventFlags = []
  for modifier in held {
    flags.insert(modifier.flag)
    post(key: modifier.code, isDown: true, flags: flags)
  }
  for code in struck { post(key: code, isDown: true, flags: flags) }
  for code in struck.reversed() { post(key: code, isDown: false, flags: flags) }
  for modifier in held.reversed() {
    flags.remove(modifier.flag)
    post(key: modifier.code, isDown: false, flags: flags)
  }
}

func typeText(_ text: String) {
  for character in text.replacingOccurrences(of: "\r\n", with: "\n") {
    if hasEnded { return }
    switch character {
    case "\n", "\r":
      post(key: kVK_Return, isDown: true, flags: [])
      post(key: kVK_Return, isDown: false, flags: [])
    case "\t":
      post(key: kVK_Tab, isDown: true, flags: [])
      post(key: kVK_Tab, isDown: false, flags: [])
    default:
      let units = Array(String(character).utf16)
      for isDown in [true, false] {
        let event = CGEvent(keyboardEventSource: source, virtualKey: 0, keyDown: isDown)
        event?.flags = []
        event?.keyboardSetUnicodeString(stringLength: units.count, unicodeString: units)
        event?.post(tap: .cghidEventTap)
      }
    }
    usleep(characterTime)
  }
}

// MARK: - pictures

func encode(_ picture: CGImage, quality: Double) throws -> String {
  let data = NSMutableData()
  guard let target = CGImageDestinationCreateWithData(data, UTType.jpeg.identifier as CFString, 1, nil) else {
    throw Failure(reason: "The picture could not be encoded.")
  }
  let options = [kCGImageDestinationLossyCompressionQuality: quality / 100] as CFDictionary
  CGImageDestinationAddImage(target, picture, options)
  guard CGImageDestinationFinalize(target) else { throw Failure(reason: "The picture could not be encoded.") }
  return (data as Data).base64EncodedString()
}

// A rectangle is given in points of the whole desktop; without one the whole display is pictured.
@available(macOS 14.0, *)
func takePicture(_ command: Command, of region: CGRect?) async throws -> String {
  let content = try await SCShareableContent.excludingDesktopWindows(false, onScreenWindowsOnly: true)
  let chosen = content.displays.first { display in
    if let region { return display.frame.intersects(region) }
    return display.displayID == command.displayId ?? CGMainDisplayID()
  }
  guard let display = chosen ?? content.displays.first else { throw Failure(reason: "There is no display.") }
  let excluded = content.applications.filter { $0.bundleIdentifier == command.excludeBundleId }
  let filter = SCContentFilter(display: display, excludingApplications: excluded, exceptingWindows: [])
  let configuration = SCStreamConfiguration()
  configuration.showsCursor = false
  if let region {
    let shown = region.intersection(display.frame)
    guard !shown.isEmpty else { throw Failure(reason: "This place is not on the screen.") }
    configuration.sourceRect = shown.offsetBy(dx: -display.frame.minX, dy: -display.frame.minY)
    configuration.width = max(1, Int(shown.width))
    configuration.height = max(1, Int(shown.height))
  } else {
    configuration.width = command.width ?? display.width
    configuration.height = command.height ?? display.height
    configuration.scalesToFit = true
  }
  let picture = try await SCScreenshotManager.captureImage(contentFilter: filter, configuration: configuration)
  return try encode(picture, quality: command.quality ?? 70)
}

func picture(_ command: Command, of region: CGRect? = nil) throws -> String {
  guard #available(macOS 14.0, *) else {
    throw Failure(reason: "Pictures of the screen need macOS 14 or newer.")
  }
  return try waitFor { try await takePicture(command, of: region) }
}

final class Outcome<Value>: @unchecked Sendable {
  var result: Result<Value, Error>?
}

func waitFor<Value>(_ work: @escaping @Sendable () async throws -> Value) throws -> Value {
  let outcome = Outcome<Value>()
  let isDone = DispatchSemaphore(value: 0)
  Task.detached {
    do { outcome.result = .success(try await work()) } catch { outcome.result = .failure(error) }
    isDone.signal()
  }
  isDone.wait()
  return try outcome.result!.get()
}

// MARK: - displays

struct Display: Encodable {
  struct Bounds: Encodable {
    let x, y, width, height: Double
  }
  let id: UInt32
  let bounds: Bounds
  let isTurned: Bool
}

func listDisplays() throws -> String {
  var ids = [CGDirectDisplayID](repeating: 0, count: 32)
  var count: UInt32 = 0
  guard CGGetActiveDisplayList(UInt32(ids.count), &ids, &count) == .success else {
    throw Failure(reason: "The displays could not be read.")
  }
  let displays = ids.prefix(Int(count)).map { id in
    let place = CGDisplayBounds(id)
    let bounds = Display.Bounds(x: place.minX, y: place.minY, width: place.width, height: place.height)
    return Display(id: id, bounds: bounds, isTurned: abs(CGDisplayRotation(id)).truncatingRemainder(dividingBy: 180) == 90)
  }
  return String(decoding: try JSONEncoder().encode(displays), as: UTF8.self)
}

// MARK: - commands

func carryOut(_ command: Command) throws -> String? {
  switch command.action {
  case "click": try click(command)
  case "type": typeText(command.text ?? "")
  case "key_press": try press(command.keys ?? [])
  case "scroll": try scroll(command)
  case "drag": try drag(command)
  case "cursor_position":
    let place = CGEvent(source: nil)?.location ?? .zero
    return "\(Int(place.x)),\(Int(place.y))"
  case "displays": return try listDisplays()
  case "screenshot": return try picture(command)
  case "screenshot_region":
    let origin = try pointOf(command.regionX, command.regionY)
    let size = CGSize(width: command.regionW ?? 0, height: command.regionH ?? 0)
    return try picture(command, of: CGRect(origin: origin, size: size))
  default: throw Failure(reason: "The input daemon does not know this command.")
  }
  return nil
}

func answer(_ line: String) -> Reply {
  do {
    let command = try JSONDecoder().decode(Command.self, from: Data(line.utf8))
    return Reply(data: try carryOut(command))
  } catch let failure as Failure {
    return Reply(ok: false, error: failure.reason)
  } catch {
    return Reply(ok: false, error: error.localizedDescription)
  }
}

_ = CGMainDisplayID()  // a program without windows has no connection to the screen before it has asked for something
signal(SIGTERM) { _ in
  hasEnded = true
  if !isWorking { _exit(0) }
}
while let line = readLine(), !hasEnded {
  isWorking = true
  var reply = try JSONEncoder().encode(answer(line))
  reply.append(0x0a)
  FileHandle.standardOutput.write(reply)
  isWorking = false
  if hasEnded { break }
}
