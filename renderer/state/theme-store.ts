/**
 * The appearance settings of a page: its theme, the notification sounds and the wide layout. They are kept in the
 * window's local storage. The active colour table is written on the page's root element as CSS variables, which
 * every stylesheet reads.
 */
import { create } from 'zustand'
import { type ColorTokens, getColors } from './design-tokens.ts'

export const SETTINGS_KEY = 'tarvio-settings'

const CHOICES = ['themeMode', 'soundEnabled', 'expandedUI'] as const satisfies (keyof ThemeSettings)[]

type ThemeMode = 'light' | 'dark' | 'system'
export type ThemeSettings = { themeMode: ThemeMode; soundEnabled: boolean; expandedUI: boolean }

type ThemeState = ThemeSettings & {
  /** The theme that is applied now. */
  isDark: boolean
  /** What the operating system last reported; true until its first report. */
  _systemIsDark: boolean
  /** Applies a theme for as long as a page needs it; the chosen mode stays. */
  setIsDark(isDark: boolean): void
  setThemeMode(mode: ThemeMode): void
  setSoundEnabled(enabled: boolean): void
  setExpandedUI(expanded: boolean): void
  setSystemTheme(isDark: boolean): void
}

/** Opened at each use, because a page may be refused its local storage. */
type OpenStorage = () => Pick<Storage, 'getItem' | 'setItem'>
type RootElement = {
  classList: { toggle(name: string, isOn: boolean): void }
  style: { setProperty(name: string, value: string): void }
}

export function createThemeStore({ storage, root }: { storage: OpenStorage; root: RootElement }) {
  const saved = loadSettings(storage)
  applyTheme(root, saved.themeMode !== 'light')

  return create<ThemeState>((set, get) => {
    const save = (change: Partial<ThemeSettings>) => {
      set(change)
      saveSettings(storage, get())
    }
    const apply = (isDark: boolean, change: Partial<ThemeState> = {}) => {
      set({ ...change, isDark })
      applyTheme(root, isDark)
    }
    return {
      themeMode: saved.themeMode,
      soundEnabled: saved.soundEnabled,
      expandedUI: false, // every page starts narrow, whatever was saved
      isDark: saved.themeMode !== 'light',
      _systemIsDark: true,

      setIsDark: (isDark) => apply(isDark),
      setThemeMode(themeMode) {
        apply(themeMode === 'system' ? get()._systemIsDark : themeMode === 'dark', { themeMode })
        saveSettings(storage, get())
      },
      setSoundEnabled: (soundEnabled) => save({ soundEnabled }),
      setExpandedUI: (expandedUI) => save({ expandedUI }),
      setSystemTheme(isDark) {
        if (get().themeMode === 'system') apply(isDark, { _systemIsDark: isDark })
        else set({ _systemIsDark: isDark })
      },
    }
  })
}

export type ThemeStore = ReturnType<typeof createThemeStore>

export function loadSettings(storage: OpenStorage): ThemeSettings {
  const { themeMode, soundEnabled, expandedUI } = readStoredSettings(storage)
  return {
    themeMode: themeMode === 'light' || themeMode === 'system' ? themeMode : 'dark',
    soundEnabled: typeof soundEnabled === 'boolean' ? soundEnabled : true,
    expandedUI: typeof expandedUI === 'boolean' ? expandedUI : false,
  }
}

/** As they lie there, with whatever values. */
export function readStoredSettings(storage: OpenStorage): Record<string, unknown> {
  try {
    const parsed: unknown = JSON.parse(storage().getItem(SETTINGS_KEY) ?? '{}')
    return typeof parsed === 'object' && parsed !== null ? { ...parsed } : {}
  } catch {
    return {}
  }
}

export function saveSettings(storage: OpenStorage, { themeMode, soundEnabled, expandedUI }: ThemeSettings) {
  try {
    storage().setItem(SETTINGS_KEY, JSON.stringify({ themeMode, soundEnabled, expandedUI }))
  } catch {
    // Full or refused: the settings then last as long as the page.
  }
}

export function applyTheme(root: RootElement, isDark: boolean) {
  root.classList.toggle('dark', isDark)
  root.classList.toggle('light', !isDark)
  syncTokensToCss(root, getColors(isDark))
}

export function syncTokensToCss(root: RootElement, tokens: ColorTokens) {
  for (const [name, value] of Object.entries(cssVariables(tokens))) root.style.setProperty(name, value)
}

export function cssVariables(tokens: ColorTokens): Record<string, string> {
  return Object.fromEntries(Object.entries(tokens).map(([key, value]) => [`--tarvio-${camelToKebab(key)}`, value]))
}

export function camelToKebab(key: string): string {
  return key.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)
}

/** Tells of what the user chooses, which a change of the system's theme is not. Returns the function that ends it. */
export function pushSettingsOnChange(useThemeStore: ThemeStore, push: () => void): () => void {
  return useThemeStore.subscribe((now, before) => {
    if (CHOICES.some((choice) => now[choice] !== before[choice])) push()
  })
}
