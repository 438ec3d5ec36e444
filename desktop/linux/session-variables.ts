const NAMES = [
  'DBUS_SESSION_BUS_ADDRESS',
  'XDG_RUNTIME_DIR',
  'DISPLAY',
  'WAYLAND_DISPLAY',
  'XAUTHORITY',
  'XDG_SESSION_TYPE',
  'XDG_CURRENT_DESKTOP',
  'XDG_DATA_DIRS',
]

/**
 * What a program needs to reach the user's desktop and keyring. The coding CLIs, which start some of the app's own processes,
 * hand on hardly anything of their environment.
 */
export function sessionVariables(environment: NodeJS.ProcessEnv = process.env): Record<string, string> {
  if (process.platform !== 'linux') return {}
  return Object.fromEntries(NAMES.flatMap((name) => (environment[name] ? [[name, environment[name]]] : [])))
}
