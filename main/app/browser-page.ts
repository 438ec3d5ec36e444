/**
 * The pages that the app shows in the user's own browser while somebody signs in. They look like the wizard that sent the
 * user there, and they carry everything with them: such a page loads nothing, and no other site may frame it.
 */
import { createHash } from 'node:crypto'
import type { ServerResponse } from 'node:http'

/**
 * The two strings are treated differently: `renderBrowserPage` escapes `title` itself, so callers
 * pass it plain or it would be escaped twice, while `content` goes into the page exactly as given.
 */
export type BrowserPage = {
  title: string
  /** HTML; whatever comes from outside goes through `escapeHtml` first. */
  content: string
  /** The browser's tab closes once the page was seen, where the browser allows it. */
  closesItself?: boolean
}

/**
 * Writes head and body and ends the response in one go, so nothing may have been sent on it before
 * and nothing can follow.
 */
export function sendBrowserPage(response: ServerResponse, page: BrowserPage, status = 200): void {
  response.writeHead(status, {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': CONTENT_POLICY,
    'referrer-policy': 'no-referrer',
    'x-content-type-options': 'nosniff',
    'cache-control': 'no-store',
    connection: 'close',
  })
  response.end(renderBrowserPage(page))
}

/**
 * One pass over the text, so the ampersands it puts in are not escaped again: `<a & b>` becomes
 * `&lt;a &amp; b&gt;`. As both kinds of quote are covered, the result also fits inside a quoted
 * attribute.
 */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => HTML_ENTITIES[character]!)
}

/**
 * Needs an entry for each character that `escapeHtml` matches; for a missing one, `replace` would
 * write the word "undefined" into the page.
 */
const HTML_ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

function renderBrowserPage({ title, content, closesItself }: BrowserPage): string {
  // `STYLE` and `CLOSE_TAB` stand between their tags without any space or line break, because the
  // browser hashes the exact text of the element. One added character there and it would no longer
  // match `CONTENT_POLICY`, so the style or script would be ignored.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body>
<main>
<p class="brand">Tarvio</p>
${content}
</main>
${closesItself ? `<script>${CLOSE_TAB}</script>` : ''}
</body>
</html>
`
}

/** The colours are those of the light theme; the wizard is always light. */
const STYLE = `
:root { color-scheme: light; --paper: #f5f3ef; --text: #3c3929; --soft-text: #5a5749; --ink: #2c2c2a; --error: #c47060 }
* { box-sizing: border-box }
body {
  margin: 0; padding: min(16vh, 144px) 24px 48px; background: var(--paper); color: var(--text);
  font: 15px/24px -apple-system, BlinkMacSystemFont, "Segoe UI", "Adwaita Sans", Cantarell, Ubuntu, "Noto Sans",
    "Liberation Sans", system-ui, sans-serif;
}
main { max-width: 384px; margin: 0 auto }
h1, .brand { font-family: ui-serif, "New York", "Iowan Old Style", Georgia, "Noto Serif", serif; letter-spacing: -0.01em }
.brand { margin: 0 0 40px; font-size: 20px; font-weight: 600 }
h1 { margin: 0 0 12px; font-size: 32px; line-height: 38px; font-weight: 500; text-wrap: balance }
p { margin: 0 0 12px; color: var(--soft-text); text-wrap: pretty }
.brand, strong { color: var(--text) }
form { margin: 32px 0 0 }
label { display: block; margin: 0 0 6px; font-size: 13px; line-height: 18px; font-weight: 500 }
label span { font-weight: 400; color: var(--soft-text) }
input {
  display: block; width: 100%; height: 44px; margin: 0 0 20px; padding: 0 14px;
  border: 1px solid rgba(60, 57, 41, 0.28); border-radius: 8px; background: #fdfcf9; color: inherit; font: inherit; font-size: 16px;
}
input:focus-visible, button:focus-visible { outline: 2px solid var(--ink); outline-offset: 2px }
input[aria-invalid] { margin-bottom: 8px; border-color: var(--error) }
.error { display: flex; gap: 8px; margin: 0 0 20px; color: var(--text); font-size: 13px; line-height: 18px }
.error::before {
  content: "!"; flex: none; width: 18px; height: 18px; border-radius: 50%;
  background: var(--error); color: #fff; font-weight: 600; text-align: center;
}
button {
  width: 100%; height: 48px; margin: 8px 0 0; border: 0; border-radius: 8px; cursor: pointer;
  background: radial-gradient(120% 160% at 50% 0, #45433c, #2c2c2a 55%, #1f1f1d); color: #fff;
  font: inherit; font-weight: 600; box-shadow: 0 4px 16px rgba(60, 57, 41, 0.16), 0 1px 3px rgba(60, 57, 41, 0.08);
}
button:hover { background: radial-gradient(120% 160% at 50% 0, #55534a, #383834 55%, #2a2a27) }
button:active { transform: translateY(1px) }
@media (max-width: 480px) { body { padding-top: 32px } }
@media (forced-colors: active) { button { border: 1px solid } }
`
const CLOSE_TAB = 'setTimeout(() => window.close(), 150)'

/**
 * The single quotes belong to the syntax of the policy. Both this and the policy are worked out as
 * the module loads, so they must stay below the two constants they hash.
 */
const sourceHash = (text: string) => `'sha256-${createHash('sha256').update(text).digest('base64')}'`
/**
 * The hashes admit just that one style and that one script, so style attributes and inline event
 * handlers in `content` have no effect. The last three directives do not fall back to
 * `default-src` and must be named; forms may post only to the origin that served the page.
 */
const CONTENT_POLICY = [
  "default-src 'none'",
  `style-src ${sourceHash(STYLE)}`,
  `script-src ${sourceHash(CLOSE_TAB)}`,
  "form-action 'self'",
  "frame-ancestors 'none'",
  "base-uri 'none'",
].join('; ')
