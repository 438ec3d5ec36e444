import { isAbsolute, resolve } from 'node:path'
import type { ToolTurn } from '../builtin-tool.ts'

/**
 * The full path that a model means. "~" at the beginning and "$HOME" anywhere stand for the home folder, as in a shell. A
 * relative path begins in the tab's folder, which the model is told, else in the home folder. An empty one stays empty.
 */
export function expandPath(path: string, homeFolder: string, { session }: Pick<ToolTurn, 'session'>): string {
  const expanded = expandHome(path, homeFolder)
  if (!expanded || isAbsolute(expanded)) return expanded
  return resolve(homeFolder, expandHome(session.projectPath ?? '', homeFolder), expanded)
}

function expandHome(path: string, homeFolder: string): string {
  return path.replace(/^~/, () => homeFolder).replaceAll('$HOME', () => homeFolder)
}
