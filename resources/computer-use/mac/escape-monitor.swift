// Keeps the user's Escape from the application in front, and tells of it. `EXPECT_ESCAPE` lets the next one through, `QUIT` ends this.
import CoreGraphics
import Foundation

let escapeKey: Int64 = 53
let expectedFor = DispatchTimeInterval.milliseconds(200)

var listening: CFMachPort?
// Both are used on the main thread alone.
var isExpected = false
var expectation = 0

func say(_ word: String) {
  print(word)
  fflush(stdout)
}

func expectEscape() {
  isExpected = true
  expectation += 1
  let current = expectation
  DispatchQueue.main.asyncAfter(deadline: .now() + expectedFor) {
    if expectation == current { isExpected = false }
  }
}

let onEvent: CGEventTapCallBack = { _, type, event, _ in
  // The system switches off what it finds too slow.
  if type == .tapDisabledByTimeout || type == .tapDisabledByUserInput {
    if let listening { CGEvent.tapEnable(tap: listening, enable: true) }
    return Unmanaged.passUnretained(event)
  }
  guard event.getIntegerValueField(.keyboardEventKeycode) == escapeKey else { return Unmanaged.passUnretained(event) }
  if isExpected {
    isExpected = false
    return Unmanaged.passUnretained(event)
  }
  say("ESCAPE_PRESSED")
  return nil
}

guard
  let tap = CGEvent.tapCreate(
    tap: .cgSessionEventTap, place: .headInsertEventTap, options: .defaultTap,
    eventsOfInterest: CGEventMask(1 << CGEventType.keyDown.rawValue), callback: onEvent, userInfo: nil)
else {
  say("TAP_FAILED")
  exit(1)
}
listening = tap

DispatchQueue.global().async {
  while let line = readLine() {
    if line == "QUIT" { exit(0) }
    if line == "EXPECT_ESCAPE" { DispatchQueue.main.async { expectEscape() } }
  }
  exit(0)
}

CFRunLoopAddSource(CFRunLoopGetMain(), CFMachPortCreateRunLoopSource(nil, tap, 0), .commonModes)
CGEvent.tapEnable(tap: tap, enable: true)
say("TAP_READY")
CFRunLoopRun()
