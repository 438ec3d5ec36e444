import { FakePrograms } from '../fakes/local-programs.ts'

/** Answers a PATH with which the app neither reaches outside nor installs anything on this computer. */
export function installHarmlessPrograms(home: string): string {
  const programs = new FakePrograms(home)
  for (const program of ['xdg-open', 'curl', 'secret-tool']) programs.install(program, 'exit 1')
  for (const cli of ['codex', 'gemini', 'claude']) programs.install(`../.local/bin/${cli}`, 'echo 1.0') // or npm installs it
  return `${programs.folder}:${process.env.PATH}`
}
