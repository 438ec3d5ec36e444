/** Windows of other programs and tabs of the user's browser, as text and pictures for a prompt. */
import type { ChatImageAttachment } from '../../../window-bridge/chat.ts'
import { oneLine } from '../../../window-bridge/one-line.ts'
import type { BrowserTab, OpenWindow } from '../../../window-bridge/prompt-context.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { withoutClosingTag } from '../../../window-bridge/without-closing-tag.ts'
import { answerOf } from './bridge-answer.ts'

/** Stand for counting, which would cost more than it tells. */
const TOKENS_PER_WINDOW = 1000
const TOKENS_PER_TAB = 1500
const SHARE_OF_CONTEXT = 0.8

export type PackedWindow = { block: string; image?: ChatImageAttachment }

export function packWindows(tarvio: TarvioBridge, windows: readonly OpenWindow[]): Promise<PackedWindow[]> {
  return Promise.all(
    windows.map(async ({ id, ownerName, ownerPID, title }) => {
      const capture = await answerOf(tarvio.captureWindowContext(id, ownerName, ownerPID))
      const screenshot = capture?.screenshot
      const path = screenshot && (await answerOf(tarvio.saveScreenshotToTemp(screenshot, ownerName)))
      const name = nameInBrackets(`${ownerName} — ${title}`)
      const tree = capture?.a11yTree ?? '[Capture failed]'
      const lines = [
        `[Connected window: ${name}]`,
        path && `[Screenshot saved at: ${path}. Use your Read tool to view this image for visual context.]`,
        `<window_content>\n${withoutClosingTag('window_content', tree)}\n</window_content>`,
      ]
      return { block: lines.filter(Boolean).join('\n'), image: screenshot ? { name, dataUrl: screenshot } : undefined }
    }),
  )
}

/** A web page chooses its window's title, and behind a bracket or a line break it would speak as the user. */
function nameInBrackets(name: string): string {
  return oneLine(name).replaceAll('[', '(').replaceAll(']', ')')
}

/** The tabs that the browser has open now; undefined when it does not tell. */
export async function listBrowserTabs(tarvio: TarvioBridge): Promise<BrowserTab[] | undefined> {
  const reply = await answerOf(tarvio.listChromeTabs())
  return reply && 'tabs' in reply ? reply.tabs : undefined
}

/** The user sees each of them above the prompt, so the model hears also of one that can't be read. */
export function packBrowserTabs(tarvio: TarvioBridge, tabs: readonly BrowserTab[]): Promise<string[]> {
  const distinct = tabs.filter(({ url }, index) => tabs.findIndex((tab) => tab.url === url) === index)
  return Promise.all(
    distinct.map(async ({ tabId, url, title }) => {
      const [page, screenshot] = await Promise.all([
        answerOf(tarvio.readTab(tabId)),
        answerOf(tarvio.screenshotTab(tabId)),
      ])
      const text =
        page && 'text' in page
          ? page.text + (page.truncated ? ' (truncated)' : '')
          : `[This tab could not be read: ${page?.error ?? 'no answer'}]`
      const path =
        screenshot && 'imageBase64' in screenshot
          ? await answerOf(
              tarvio.saveScreenshotToTemp(
                `data:${screenshot.mimeType};base64,${screenshot.imageBase64}`,
                title || 'tab',
              ),
            )
          : undefined
      const picture = path ? `[Tab screenshot saved at: ${path}. Use your Read tool to view this image.]` : ''
      const tab = ` url="${url}" title="${title}">${picture}\n${text}`
      return `<attached_tab${withoutClosingTag('attached_tab', tab)}\n</attached_tab>`
    }),
  )
}

/** What fits into the model's context, tabs first; what does not is named. */
export function fitContexts(tabBlocks: string[], windowBlocks: string[], contextWindow: number): string[] {
  const budget = Math.floor(contextWindow * SHARE_OF_CONTEXT)
  const windows = windowBlocks.slice(0, Math.floor(budget / TOKENS_PER_WINDOW))
  const room = budget - windows.length * TOKENS_PER_WINDOW
  const tabs = tabBlocks.slice(0, Math.floor(room / TOKENS_PER_TAB))
  const blocks = [...tabs, ...windows]
  if (blocks.length === tabBlocks.length + windowBlocks.length) return blocks
  const kept = `${tabs.length} tabs and ${windows.length} windows included.`
  return [`[Some attached items were omitted to stay within context limits. ${kept}]`, ...blocks]
}
