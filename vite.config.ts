import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

/** The window pages. One build serves all windows; the query of the address says which page to show. */
export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [react()],
  build: {
    outDir: '../build/pages',
    emptyOutDir: true,
    target: 'chrome130',
    chunkSizeWarningLimit: 2_000,
  },
})
