import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'

/** Few users ever see them. They are one file beside the app's own, or they would be 250. */
const signInPopUps = {
  name: 'sign-in-pop-ups',
  test: /node_modules\/(@clerk\/(ui|shared|localizations)|@emotion|@floating-ui)\//,
}

/** Together, or the first page alone would ask for twenty files. */
const icons = { name: 'icons', test: /node_modules\/@phosphor-icons\// }

/** Names what the overlay needs in the page itself, which would otherwise find it out from one file after the other. */
const loadOverlayAtOnce: Plugin = {
  name: 'load-overlay-at-once',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(_html, { bundle }) {
      const chunks = Object.values(bundle!).flatMap((file) => (file.type === 'chunk' ? [file] : []))
      const overlay = chunks.find(({ facadeModuleId }) => facadeModuleId?.endsWith('/shell/app.tsx'))!
      const needed = new Set([overlay.fileName])
      for (const name of needed) {
        for (const next of chunks.find(({ fileName }) => fileName === name)?.imports ?? []) needed.add(next)
      }
      return [...needed].map((name) => ({
        tag: 'link',
        attrs: { rel: 'modulepreload', crossorigin: true, href: `./${name}` },
        injectTo: 'head',
      }))
    },
  },
}

/** The window pages. One build serves all windows; the query of the address says which page to show. */
export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [react(), loadOverlayAtOnce],
  build: {
    emptyOutDir: true,
    target: 'chrome130',
    chunkSizeWarningLimit: 2_000,
    rolldownOptions: {
      output: { codeSplitting: { includeDependenciesRecursively: false, groups: [signInPopUps, icons] } },
    },
  },
})
