import { type CapturedRun, type CaptureOptions, captureProgram } from './capture-program.ts'

const SECRET_NAMES = /api.key|secret|token|password/i

/** For commands that a model has written. */
export function captureCommand(
  command: string,
  { platform, environment, ...options }: CaptureOptions & { platform: NodeJS.Platform },
): Promise<CapturedRun> {
  const shell = platform === 'darwin' ? '/bin/zsh' : '/bin/bash'
  return captureProgram(shell, ['-c', command], { ...options, environment: withoutSecrets(environment) })
}

/** The app's own keys are none of a command's business. */
function withoutSecrets(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !SECRET_NAMES.test(name)))
}
