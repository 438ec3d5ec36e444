import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

/** Few users ever see them. They are one file beside the app's own, or they would be 250. */
const signInPopUps = {
  name: 'sign-in-pop-ups',
  test: /node_modules\/(@clerk\/(ui|shared|localizations)|@emotion|@floating-ui)\//,
}

/** The window pages. One build serves all windows; the query of the address says which page to show. */
export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [react()],
  build: {
    emptyOutDir: true,
    target: 'chrome130',
    chunkSizeWarningLimit: 2_000,
    rolldownOptions: { output: { codeSplitting: { includeDependenciesRecursively: false, groups: [signInPopUps] } } },
  },
})
