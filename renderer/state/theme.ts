/** This page's theme. The first import applies the saved one, before anything is drawn. */
import { getColors } from './design-tokens.ts'
import { createThemeStore } from './theme-store.ts'

export { colors, getColors, motion, spacing } from './design-tokens.ts'

export const useThemeStore = createThemeStore({ storage: () => localStorage, root: document.documentElement })

export const useColors = () => getColors(useThemeStore((state) => state.isDark))
