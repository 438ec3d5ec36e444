/** Stands for the home folder as a shell would write it: "~" at the beginning, and "$HOME" anywhere. */
export function expandPath(path: string, homeFolder: string): string {
  return path.replace(/^~/, () => homeFolder).replaceAll('$HOME', () => homeFolder)
}
