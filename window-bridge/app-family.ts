/** What kind of program an application is, as far as its name tells. */
export type AppFamily = 'browser' | 'finder' | 'terminal' | 'system_settings' | 'editor' | 'communication' | 'generic'

/** The first family with a word that occurs in the name counts, also within other words. */
const WORDS: [AppFamily, string[]][] = [
  ['browser', ['chrome', 'safari', 'firefox', 'brave', 'arc', 'edge']],
  ['finder', ['finder']],
  ['terminal', ['terminal', 'iterm']],
  ['system_settings', ['system settings', 'system preferences']],
  ['editor', ['code', 'cursor', 'xcode', 'zed', 'textedit', 'sublime', 'nova', 'vim', 'emacs', 'figma', 'sketch']],
  ['communication', ['slack', 'discord', 'messages', 'mail', 'teams', 'telegram', 'whatsapp']],
]

export function appFamilyOf(name: string | null | undefined): AppFamily {
  const text = (name ?? '').toLowerCase()
  return WORDS.find(([, words]) => words.some((word) => text.includes(word)))?.[0] ?? 'generic'
}
