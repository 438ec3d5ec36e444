import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createThemeStore, pushSettingsOnChange, SETTINGS_KEY } from './theme-store.ts'

const defaults = { themeMode: 'dark', soundEnabled: true, isDark: true }
const storedSettings = [
  { rule: 'nothing stored', stored: null, state: defaults },
  { rule: 'a text that is not JSON', stored: '{', state: defaults },
  { rule: 'JSON that is no record', stored: 'null', state: defaults },
  { rule: 'unknown values', stored: '{"themeMode":"blue","soundEnabled":"yes"}', state: defaults },
  { rule: 'one field alone', stored: '{"soundEnabled":false}', state: { ...defaults, soundEnabled: false } },
  { rule: 'the light theme', stored: '{"themeMode":"light"}', state: { themeMode: 'light', isDark: false } },
  { rule: 'the system theme', stored: '{"themeMode":"system"}', state: { themeMode: 'system', isDark: true } },
]
for (const { rule, stored, state } of storedSettings) {
  test(`a page starts with ${rule}`, () => {
    const page = openPage(stored)
    assert.partialDeepStrictEqual(page.theme.getState(), state)
    assert.equal(page.shownTheme(), state.isDark ? 'dark #ccc9c0' : 'light #3c3929')
  })
}

test('the wide layout is saved, but every page starts narrow', () => {
  const page = openPage('{"themeMode":"light","expandedUI":true}')
  assert.equal(page.theme.getState().expandedUI, false)
  page.theme.getState().setSoundEnabled(false)
  assert.equal(page.stored(), '{"themeMode":"light","soundEnabled":false,"expandedUI":false}')
  page.theme.getState().setExpandedUI(true)
  assert.equal(page.stored(), '{"themeMode":"light","soundEnabled":false,"expandedUI":true}')
})

test('the system theme is followed only while the user wants it', () => {
  const page = openPage(null)
  page.theme.getState().setSystemTheme(false)
  assert.equal(page.shownTheme(), 'dark #ccc9c0')
  page.theme.getState().setThemeMode('system')
  assert.equal(page.shownTheme(), 'light #3c3929')
  assert.match(page.stored(), /"themeMode":"system"/)
  page.theme.getState().setSystemTheme(true)
  assert.equal(page.shownTheme(), 'dark #ccc9c0')
})

test('a theme applied for one page is not saved', () => {
  const page = openPage(null)
  page.theme.getState().setIsDark(false)
  assert.equal(page.shownTheme(), 'light #3c3929')
  assert.equal(page.theme.getState().themeMode, 'dark')
  assert.equal(page.stored(), '')
})

test('a page without local storage keeps its settings in memory', () => {
  const page = openPage(null, () => {
    throw new Error('The request was denied')
  })
  page.theme.getState().setThemeMode('light')
  assert.equal(page.shownTheme(), 'light #3c3929')
})

test("what the user chooses is pushed to the cloud, but not the system's theme", () => {
  const { theme } = openPage(null)
  let pushes = 0
  pushSettingsOnChange(theme, () => pushes++)
  theme.getState().setThemeMode('system')
  theme.getState().setSystemTheme(false)
  theme.getState().setSoundEnabled(false)
  assert.equal(pushes, 2)
})

function openPage(settings: string | null, openStorage?: () => never) {
  const files = new Map<string, string>()
  if (settings !== null) files.set(SETTINGS_KEY, settings)
  const variables = new Map<string, string | null>()
  const classes = new Set<string>()
  const theme = createThemeStore({
    storage:
      openStorage ??
      (() => ({ getItem: (key) => files.get(key) ?? null, setItem: (key, value) => void files.set(key, value) })),
    root: {
      style: { setProperty: (name, value) => void variables.set(name, value) },
      classList: { toggle: (name, on) => (on ? classes.add(name).has(name) : classes.delete(name)) },
    },
  })
  return {
    theme,
    stored: () => files.get(SETTINGS_KEY) ?? '',
    shownTheme: () => [...classes, variables.get('--tarvio-text-primary')].join(' '),
  }
}
