/**
 * Lets an agent browse: in the browser that the user can watch, and where that can't serve it, in a Chrome of its own.
 */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { readAnswerStart } from '../../../answer-start.ts'
import type { EmbeddedBrowserManager } from '../../../browser/embedded/embedded-browser-manager.ts'
import { describeResult, recentActions } from '../../../browser/embedded/result-content.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import type { AgentBrowserSession } from '../../runtime/browser/agent-browser-session.ts'
import { mayBrowse } from '../../runtime/browser/own-files.ts'
import type { OwnBrowser } from '../../runtime/run/own-browser.ts'
import { type AgentToolResult, toolErrorResult, toolTextResult } from '../../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'

/**
 * Used for an absent waitMs in both browsers, while the usual scroll applies to the agent's own
 * Chrome alone.
 */
const USUAL_WAIT_MS = 1_000
const USUAL_SCROLL = 500
const MAX_PDF_LENGTH = 50_000
/**
 * The signal covers reading the body too, so a slow download can't hold up the answer for longer
 * than this.
 */
const PDF_TIMEOUT_MS = 15_000

/**
 * These may start from nothing: the embedded browser is created before them, and a missing session
 * after them means that it can't serve the agent.
 */
const OPENING_ACTIONS = ['open', 'navigate', 'new_tab']

type Params = Record<string, unknown>
/** Actions that the embedded browser knows by another name. */
const EMBEDDED_ACTIONS: Record<string, (params: Params) => { action: string; params: Params }> = {
  evaluate: ({ script }) => ({ action: 'eval', params: { code: textOf(script), await_promise: true } }),
  get_state: (params) => ({ action: 'extract_text', params }), // with the text of the page
  // LIST_LINKS is declared further down. It is read when the action runs, so the order of the
  // declarations does no harm.
  extract_links: () => ({ action: 'eval', params: { code: LIST_LINKS } }),
  wait: ({ waitMs }) => ({ action: 'wait', params: { ms: numberOf(waitMs, USUAL_WAIT_MS) } }),
}
/** On many pages, the first fifty all belong to the menu. */
const MAX_LINKS = 200
/**
 * The value of the last expression is the result, so nothing may follow it. The doubled backslash
 * leaves an escape for the page's script to read. With 450 links, the model gets 200 lines and a
 * note that names 450 and suggests slice(200, 400).
 */
const LIST_LINKS = `const links = [...document.links]
const lines = links.slice(0, ${MAX_LINKS}).map((link) => '[' + link.textContent.trim().slice(0, 60) + '](' + link.href + ')')
if (links.length > ${MAX_LINKS}) lines.push('[truncated, ' + links.length + ' links in all. See others by evaluating ' +
  '[...document.links].slice(${MAX_LINKS}, ${2 * MAX_LINKS}).map((link) => link.textContent + " " + link.href)]')
lines.join('\\n')`
/** Answers what is done, with the parameters that the trace of the run keeps. */
type Action = (session: AgentBrowserSession, params: Params) => [answer: Promise<string>, traced?: object]

/**
 * An entry starts its step at once and returns the pending answer together with the arguments as
 * used, after defaults, so that browse can trace what was really done. A name is looked up here
 * only after browse_web has found it to be a key of this table.
 */
const ACTIONS: Record<string, Action> = {
  open: (session, { url }) => [session.open(textOf(url)), { url }],
  navigate(session, params) {
    // An empty url counts as absent here, while open and new_tab pass the empty text on to the
    // session.
    const url = textOf(params['url']) || 'about:blank'
    return [session.navigate(url), { url }]
  },
  new_tab: (session, { url }) => [session.newTab(textOf(url)), { url }],
  list_tabs: (session) => [session.listTabs()],
  focus_tab(session, params) {
    const tabIndex = numberOf(params['tabIndex'], 1)
    return [session.focusTab(tabIndex), { tabIndex }]
  },
  close_tab(session, params) {
    // Absent, 0 and unreadable values all end as undefined, which leaves the choice of the tab to
    // the session. focus_tab falls back to the first tab instead.
    const tabIndex = numberOf(params['tabIndex'], 0) || undefined
    return [session.closeTab(tabIndex), { tabIndex }]
  },
  click(session, params) {
    const selector = textOf(params['selector']) || 'body'
    return [session.click(selector), { selector }]
  },
  type(session, params) {
    const [selector, text] = [textOf(params['selector']) || 'input', textOf(params['text'])]
    return [session.type(selector, text), { selector, text }]
  },
  screenshot: (session) => [session.screenshot()],
  session_info: (session) => [session.sessionInfo()],
  extract_text: (session) => [session.extractText()],
  extract_links: (session) => [session.extractLinks()],
  evaluate(session, params) {
    const script = textOf(params['script'])
    return [session.evaluate(script), { script }]
  },
  scroll(session, params) {
    const [direction, amount] = [textOf(params['direction']) || 'down', numberOf(params['amount'], USUAL_SCROLL)]
    return [session.scroll(direction, amount), { direction, amount }]
  },
  wait(session, params) {
    const waitMs = numberOf(params['waitMs'], USUAL_WAIT_MS)
    return [session.waitFor(waitMs), { waitMs }]
  },
  back: (session) => [session.back()],
}

type Dependencies = {
  fetch: typeof fetch
  embeddedBrowserManager: Pick<EmbeddedBrowserManager, 'createBrowser' | 'executeToolAction'>
  log: (message: string) => void
}

/**
 * The embedded browser is asked first. Only when browseEmbedded gives null does the call go on to
 * the agent's own Chrome, where close is handled apart because it ends the session instead of
 * using it.
 */
export function createBrowserTool({ embeddedBrowserManager, fetch, log }: Dependencies) {
  return {
    async browse_web(params, setting) {
      const { browser, agent } = setting.parts
      const action = textOf(params['action'])
      // Comes before either browser is touched and whatever the action is, so that a refused
      // address has no effect at all.
      if (!mayBrowse(textOf(params['url']), agent, log)) return toolErrorResult('Path traversal denied')
      const hasOwnPage = browser.getBrowserSessionInfo() !== null
      // A rejection, for example when the embedded browser can't be created, is logged and counts
      // as null, so the same call goes on in the agent's own Chrome.
      const answer = await browseEmbedded(embeddedBrowserManager, agent.config, action, params, hasOwnPage).catch(
        (error) => {
          log(`"${agent.config.name}" browses in a Chrome of its own: ${errorMessage(error)}`)
          return null
        },
      )
      if (answer) return withTextOfPdf(answer, fetch)
      if (action === 'close') {
        await browser.closeSession()
        return 'Browser closed.'
      }
      // Looks at own keys only: a name such as "constructor", which every object inherits, would
      // otherwise pass for an action.
      if (!Object.hasOwn(ACTIONS, action)) return toolErrorResult(`Unknown action: ${action}`)
      return browse(action, params, browser)
    },
  } satisfies AgentToolExecutors
}

/**
 * null when the agent has no such browser and works in its own. It gets there only where this one can't be opened: nobody is asked
 * there before it buys.
 */
async function browseEmbedded(
  browsers: Dependencies['embeddedBrowserManager'],
  { id, name }: { id: string; name: string },
  action: string,
  params: Params,
  hasOwnPage: boolean,
): Promise<AgentToolResult | null> {
  if (OPENING_ACTIONS.includes(action)) await browsers.createBrowser(id, name)
  const translated = EMBEDDED_ACTIONS[action]?.(params)
  // Actions without a translation go through under their own name with all their parameters.
  const result = await browsers.executeToolAction(id, name, translated?.action ?? action, translated?.params ?? params)
  const { success, error, reason, suggested_recovery: steps = [], recovery_hint: hint } = result
  if (success) return { content: describeResult(result) }
  const isOpening = OPENING_ACTIONS.includes(action)
  // A missing session is a reason to change browsers only if the action opens a page or the agent
  // already has one in its Chrome. A click with neither gets the error back. So an agent that
  // began in its Chrome stays there for its later steps.
  if (!error || (error.includes('No browser session') && (isOpening || hasOwnPage))) return null
  const lines = [
    `${recentActions(result)}${reason ? `${reason}: ` : ''}${error}`,
    steps.length > 0 && `Suggested next steps: ${steps.join(', ')}`,
    hint,
  ]
  // The reason leads, then come the suggested steps and the hint, and lines that don't apply are
  // filtered out.
  return toolErrorResult(nameActions(lines.filter(Boolean).join('\n')))
}

/** The browser shows a PDF file as a page that says nothing. */
async function withTextOfPdf(answer: AgentToolResult, fetchIt: typeof fetch): Promise<AgentToolResult> {
  const [block] = answer.content
  const said = block?.type === 'text' ? block.text : ''
  // Matches an answer whose first key is a web address and whose last is an empty text. The m flag
  // lets the JSON stand on a line of its own below the recent actions.
  const [, url] = /^\{"url":"(https?:[^"]+)".*"text":""\}$/m.exec(said) ?? []
  const text = url && (await readPdf(url, fetchIt).catch(() => '')) // it may be one that only the browser gets
  return text ? toolTextResult(`${said}\nThe page is a PDF file:\n${text}`) : answer
}

async function readPdf(url: string, fetchIt: typeof fetch): Promise<string> {
  // A redirect makes the fetch fail, and the caller then keeps the browser's answer as it was.
  const response = await fetchIt(url, { redirect: 'error', signal: AbortSignal.timeout(PDF_TIMEOUT_MS) })
  if (/\/pdf/i.test(response.headers.get('content-type') ?? '')) return readAnswerStart(response, MAX_PDF_LENGTH)
  // The body of another kind of file is not wanted, and cancelling it ends the download.
  await response.body?.cancel()
  return ''
}

/** The browser's errors name the tools of the coding CLIs. Here, these are actions. */
function nameActions(error: string): string {
  // The order matters: the general rule would turn eb_eval into eval, which is no action here. It
  // makes eb_get_state into get_state and browser_click into click.
  return error.replaceAll('eb_eval', 'evaluate').replace(/\b(?:eb|browser)_(?=[a-z])/g, '')
}

/**
 * Runs one step in the agent's own Chrome and records it in the trace whether it succeeds or
 * fails. A failure becomes an error result, so the model can try something else.
 */
async function browse(type: string, params: Params, browser: OwnBrowser): Promise<AgentToolResult> {
  // Declared outside the try so that the catch can tell a failed step from a session that was
  // never there, for which nothing can be traced.
  let session: AgentBrowserSession | undefined
  try {
    session = browser.getSession()
    const [answer, traced] = ACTIONS[type]!(session, params)
    const text = await answer
    await browser.trace.recordAgentBrowserAction(session, { action: { type, ...traced }, success: true })
    return type === 'screenshot' ? toPicture(text) : toolTextResult(text)
  } catch (error) {
    const { selector, url, tabIndex } = params
    // Built from the raw arguments, as the step may have thrown before it returned its own: a
    // failed click without a selector is traced with undefined, not with "body".
    const failed = { action: { type, selector, url, tabIndex }, success: false, error: errorMessage(error) }
    if (session) await browser.trace.recordAgentBrowserAction(session, failed)
    return toolErrorResult(`Browser error: ${errorMessage(error)}`)
  }
}

/** As a text, a picture would tell the model nothing and fill its window. */
function toPicture(dataUrl: string): AgentToolResult {
  const [, mimeType = '', data = ''] = /^data:(.*);base64,(.*)$/.exec(dataUrl) ?? []
  return { content: [{ type: 'image', data, mimeType }] }
}

function numberOf(value: unknown, otherwise: number): number {
  // Texts such as "5" become numbers. NaN and 0 both give way to the default, so a scroll by 0
  // moves by 500.
  return Number(value) || otherwise
}
