// Prints the windows of all applications that are on the screen, from front to back, as one JSON array.
import AppKit
import CoreGraphics

struct Bounds: Encodable {
  let x, y, width, height: Double
}

struct Window: Encodable {
  let id: Int
  let ownerName: String
  let ownerPID: Int32
  let title: String
  let layer: Int
  let isOnScreen: Bool
  let bounds: Bounds
  let iconBase64: String?
}

let iconSize = 32

func pictureIcon(of pid: pid_t) -> String? {
  guard let icon = NSRunningApplication(processIdentifier: pid)?.icon,
    let bitmap = NSBitmapImageRep(
      bitmapDataPlanes: nil, pixelsWide: iconSize, pixelsHigh: iconSize, bitsPerSample: 8, samplesPerPixel: 4,
      hasAlpha: true, isPlanar: false, colorSpaceName: .deviceRGB, bytesPerRow: 0, bitsPerPixel: 0)
  else { return nil }
  NSGraphicsContext.saveGraphicsState()
  NSGraphicsContext.current = NSGraphicsContext(bitmapImageRep: bitmap)
  icon.draw(in: NSRect(x: 0, y: 0, width: iconSize, height: iconSize))
  NSGraphicsContext.restoreGraphicsState()
  return bitmap.representation(using: .png, properties: [:])?.base64EncodedString()
}

var icons: [pid_t: String?] = [:]

func describe(_ info: [String: Any]) -> Window? {
  // Menus, the Dock and what floats above all windows have layers of their own.
  guard let layer = info[kCGWindowLayer as String] as? Int, layer == 0,
    let id = info[kCGWindowNumber as String] as? Int,
    let pid = info[kCGWindowOwnerPID as String] as? pid_t,
    let place = info[kCGWindowBounds as String] as? NSDictionary,
    let rectangle = CGRect(dictionaryRepresentation: place as CFDictionary)
  else { return nil }
  let icon: String? = icons[pid] ?? pictureIcon(of: pid)
  icons.updateValue(icon, forKey: pid)
  return Window(
    id: id,
    ownerName: info[kCGWindowOwnerName as String] as? String ?? "",
    ownerPID: pid,
    title: info[kCGWindowName as String] as? String ?? "",
    layer: layer,
    isOnScreen: info[kCGWindowIsOnscreen as String] as? Bool ?? false,
    bounds: Bounds(
      x: rectangle.minX, y: rectangle.minY, width: rectangle.width, height: rectangle.height),
    iconBase64: icon)
}

let options: CGWindowListOption = [.optionOnScreenOnly, .excludeDesktopElements]
let list = CGWindowListCopyWindowInfo(options, kCGNullWindowID) as? [[String: Any]] ?? []
let json = try JSONEncoder().encode(list.compactMap(describe))
FileHandle.standardOutput.write(json)
