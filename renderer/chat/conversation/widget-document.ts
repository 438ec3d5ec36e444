/**
 * Small programs that a model writes into its answer run in a frame that is cut off from everything: from the page, the
 * disk and the network. What they may do is to tell how high they are, and to ask for a prompt to be sent.
 */
import type { ColorTokens } from '../../state/design-tokens.ts'

/** These names are how a widget's document and the page speak to each other. */
export const WIDGET_RESIZE = 'tarvio-widget-resize'
export const WIDGET_PROMPT = 'tarvio-widget-prompt'

const POLICY = "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data:"

/** The last thing in the document, so that it finds the widget complete. */
const HOST_SCRIPT = `
  const tell = (message) => parent.postMessage(message, '*')
  globalThis.sendPrompt = (text) => tell({ type: '${WIDGET_PROMPT}', text: String(text) })
  const tellHeight = () => tell({ type: '${WIDGET_RESIZE}', height: document.body.scrollHeight })
  new ResizeObserver(tellHeight).observe(document.body)
  if (document.readyState === 'complete') tellHeight()
  else addEventListener('load', tellHeight)`

/** The sandbox opens no windows, so links aim at a new one: in the frame, a click on "#" would replace the widget by an error. */
export function widgetDocument(code: string, colors: ColorTokens, isDark: boolean): string {
  const tokens = Object.entries(colors).map(([name, value]) => `--tarvio-${name}: ${value};`)
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<base target="_blank">
<style>
:root { color-scheme: ${isDark ? 'dark' : 'light'}; ${tokens.join(' ')} }
body {
  display: flow-root; /* or the space above a heading would not count for its height, and the frame would cut off the end */
  margin: 0; padding: 0; overflow: hidden; background: transparent; color: var(--tarvio-textPrimary);
  font-family: -apple-system, BlinkMacSystemFont, "Segoe UI", system-ui, sans-serif;
}
</style>
</head>
<body>
${code}
<script>${HOST_SCRIPT}</script>
</body>
</html>`
}
