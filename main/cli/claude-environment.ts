/** For root, Claude Code refuses to work without asking unless it is told that it cannot do harm outside. */
export function claudeEnvironment(): NodeJS.ProcessEnv {
  return process.getuid?.() === 0 ? { IS_SANDBOX: '1' } : {}
}
