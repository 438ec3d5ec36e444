/** One executable serves every process role of the app; flags on its command line choose which. */

/** In order of precedence. Each serves one client or command and then ends, without windows and without the lock. */
const TOOL_MODE_FLAGS = {
  '--chrome-native-host': 'native-host',
  '--tarvio-connectors-mcp': 'connectors-mcp',
  '--tarvio-capabilities-mcp': 'capabilities-mcp',
  '--tarvio-cua-mcp': 'cua-mcp',
  '--tarvio-vault-mcp': 'vault-mcp',
  '--tarvio-cli': 'cli',
} as const

export type ToolMode = (typeof TOOL_MODE_FLAGS)[keyof typeof TOOL_MODE_FLAGS]
export type AppMode = 'desktop' | 'headless'
export type RunMode = AppMode | ToolMode

export function readRunMode(argv: string[]): RunMode {
  const toolMode = Object.entries(TOOL_MODE_FLAGS).find(([flag]) => argv.includes(flag))
  if (toolMode) return toolMode[1]
  return argv.includes('--tarvio-headless') ? 'headless' : 'desktop'
}

export function isToolMode(mode: RunMode): mode is ToolMode {
  return mode !== 'desktop' && mode !== 'headless'
}

/** The argument after the flag; null when the flag is absent or nothing but another flag follows. */
export function readFlagValue(argv: string[], flag: string): string | null {
  const value = argv.includes(flag) ? argv[argv.indexOf(flag) + 1] : undefined
  return value && !value.startsWith('--') ? value : null
}

/** The words of the command that `--tarvio-cli` is to run. */
export function readCommandWords(argv: string[]): string[] {
  return argv.slice(argv.indexOf('--tarvio-cli') + 1)
}
