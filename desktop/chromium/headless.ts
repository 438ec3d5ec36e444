/** Without a display the windows are as real to the app, only nobody sees them. */
export function isHeadless(): boolean {
  return process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
}
