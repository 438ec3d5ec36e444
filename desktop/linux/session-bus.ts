/**
 * What a program needs to reach the user's keyring. The coding CLIs, which start some of the app's own processes, hand on
 * hardly anything of their environment.
 */
export function sessionBusVariables(): Record<string, string> {
  if (process.platform !== 'linux') return {}
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = process.env
  return {
    ...(DBUS_SESSION_BUS_ADDRESS && { DBUS_SESSION_BUS_ADDRESS }),
    ...(XDG_RUNTIME_DIR && { XDG_RUNTIME_DIR }),
  }
}
