/**
 * What a model is told of the desktop is written for macOS. On Linux other things hold: programs are started without a search
 * field, Control stands for Command, and the buttons of dialogs take clicks.
 */
const ON_LINUX: [onMac: string, onLinux: string][] = [
  ['You are a macOS desktop automation agent.', 'You are a Linux desktop automation agent.'],
  [
    'Bring a visible macOS window or app to the front.',
    'Bring a visible window or app to the front. An app that owner_name names is started when it has no window yet.',
  ],
  ['Optional macOS window id', 'Optional window id'],
  ['(use after cmd+space for Spotlight, or when typing', '(use when typing'],
  ['- cmd+space = Spotlight search (find and launch apps)\n', ''],
  ['cmd+shift+] = Next tab', 'ctrl+tab = Next tab'],
  ['cmd+shift+[ = Previous tab', 'ctrl+shift+tab = Previous tab'],
  [
    'press_key("cmd+space"), then type_text(text="AppName") WITHOUT element_id (Spotlight is not in the a11y tree), then press_key("enter")',
    'focus_window(owner_name="AppName"), which also starts an app that has no window yet',
  ],
  ['relaunch it through Spotlight', 'relaunch it with focus_window'],
  [
    'This works for Spotlight, dialogs, and any focused text field.',
    'This works for dialogs and any focused text field.',
  ],
  [
    "Dialog buttons (Save, Replace, Cancel, OK, Don't Save) often DON'T respond to coordinate clicks on macOS. ALWAYS use keyboard shortcuts instead:",
    'Answer it before anything else. Keyboard shortcuts are the surest way:',
  ],
  ["- Cmd+D = Don't Save (in save confirmation dialogs)\n", ''],
  [
    "Do NOT try to click dialog buttons with click_element or click_coordinate — use press_key('enter') or press_key('escape').",
    "Use click_element for any other button, such as Don't Save.",
  ],
  ['System Settings and macOS preference panes', 'System Settings'],
  ['this macOS desktop task', 'this Linux desktop task'],
  [
    "press_key('cmd+space'), type_text(text='[App]') without element_id, press_key('enter'), wait for app to load",
    "focus_window(owner_name='[App]'), wait for app to load",
  ],
  ['Use Spotlight (cmd+space) to find or open', 'Use focus_window with an owner_name to find or open'],
  ['cmd+tab', 'alt+tab'],
  ['cmd+', 'ctrl+'],
  ['Command+', 'Ctrl+'],
]

export function wordForDesktop(text: string, isMac: boolean): string {
  if (isMac) return text
  return ON_LINUX.reduce((worded, [onMac, onLinux]) => worded.replaceAll(onMac, onLinux), text)
}
