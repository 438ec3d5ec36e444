/** What the app can ask for. Workspaces are groups of tabs; nothing in them reaches the user's other tabs. */
import { clickElement, describePage, isElementThere, scrollPage, selectOption, typeText } from './in-page.js'
import { addSiteRule, listSiteRules, removeSiteRule, requireAllowed, requireSite, siteIsAllowed } from './site-rules.js'
import { closeWorkspace, findTab, inTurn, openTabIn, rememberTab, tabsOf } from './workspaces.js'

const LOAD_MS = 10_000
/** Pages answer a click or a key a little later. */
const SETTLE_MS = 300
const SHORT_TEXT = 4_000
const LONG_TEXT = 20_000
const MAX_ELEMENTS = 60
const MAX_WAIT_MS = 10_000
const MAX_ICON_LENGTH = 10_000

const wait = (ms) => new Promise((done) => setTimeout(done, ms))

export const COMMANDS = {
  ...workspaceCommands({
    ensure_workspace: async (workspace, { url }) =>
      url || (await tabsOf(workspace)).length === 0 ? openTab(workspace, url || 'about:blank', false) : undefined,
    tabs_context() {},
    open_tab: (workspace, { url, active }) => openTab(workspace, url, active),
    async navigate(workspace, { url, tabId }) {
      const address = await requireAllowed(url)
      const tab = await findTab(workspace, tabId)
      if (!tab) return openTab(workspace, address, false)
      await chrome.tabs.update(tab.id, { url: address })
      await wait(SETTLE_MS) // it takes a moment to begin
      await loaded(tab.id)
      return tab.id
    },
    async focus_tab(workspace, { tabId }) {
      const tab = await requireTab(workspace, tabId)
      await chrome.tabs.update(tab.id, { active: true })
      await chrome.windows.update(tab.windowId, { focused: true })
      return tab.id
    },
    async close_tab(workspace, { tabId }) {
      await chrome.tabs.remove((await requireTab(workspace, tabId)).id)
    },
    dom_snapshot: (_workspace, { tabId }) => tabId,
    list_elements: (_workspace, { tabId }) => tabId,
    read_page: (_workspace, { tabId }) => tabId,
    click: inPage(clickElement, ({ selector, text }) => [selector, text]),
    type: inPage(typeText, ({ selector, text, clear, submit }) => [selector, text, clear, submit]),
    select: inPage(selectOption, ({ selector, text, value, optionText }) => [selector, text, value, optionText]),
    scroll: inPage(scrollPage, ({ direction, amount, selector, text }) => [direction, amount, selector, text]),
    async wait_for(workspace, { selector, text, timeout, tabId }) {
      const tab = await requireTab(workspace, tabId)
      const deadline = Date.now() + Math.min(timeout, MAX_WAIT_MS)
      // A page that is just being left answers nothing.
      while (!(await run(tab.id, isElementThere, [selector, text]).catch(() => false))) {
        if (Date.now() > deadline) throw new Error(`Nothing of that kind came within ${timeout} ms`)
        await wait(200)
      }
      return tab.id
    },
  }),
  close_workspace: ({ workspace }) => inTurn(workspace, () => closeWorkspace(workspace)),

  async list_all_tabs() {
    const tabs = await chrome.tabs.query({})
    return {
      tabs: tabs.map(({ id, url = '', title = '', favIconUrl = '' }) => ({
        tabId: id,
        url,
        title,
        ...(favIconUrl && favIconUrl.length < MAX_ICON_LENGTH && { favIconUrl }),
      })),
    }
  },
  async read_tab({ tabId }) {
    const tab = await findAnyTab(tabId)
    const { url, title, text, truncated } = await run(tab.id, describePage, [LONG_TEXT, 0])
    return { tabId: tab.id, url, title, text, truncated }
  },
  async screenshot_tab({ tabId }) {
    const tab = await findAnyTab(tabId)
    const [front] = await chrome.tabs.query({ windowId: tab.windowId, active: true })
    // The browser takes pictures of the front tab alone.
    if (front?.id !== tab.id) await chrome.tabs.update(tab.id, { active: true })
    try {
      await wait(SETTLE_MS)
      const picture = await chrome.tabs.captureVisibleTab(tab.windowId, { format: 'jpeg', quality: 70 })
      return { imageBase64: picture.slice(picture.indexOf(',') + 1), mimeType: 'image/jpeg' }
    } finally {
      if (front && front.id !== tab.id) await chrome.tabs.update(front.id, { active: true }).catch(() => {})
    }
  },

  list_site_rules: listSiteRules,
  add_site_rule: ({ pattern, effect }) => addSiteRule(pattern, effect),
  remove_site_rule: ({ pattern }) => removeSiteRule(pattern),
  check_site_permission: async ({ url }) => ({ url, allowed: await siteIsAllowed(url) }),
}

/** Each answers the tab that it was about, and the reply tells how the workspace looks afterwards. */
function workspaceCommands(commands) {
  return Object.fromEntries(
    Object.entries(commands).map(([method, carryOut]) => [
      method,
      ({ workspace, ...params }) =>
        inTurn(workspace, async () => {
          const tabId = await carryOut(workspace, params)
          return describeWorkspace(workspace, tabId, method === 'read_page' ? LONG_TEXT : SHORT_TEXT)
        }),
    ]),
  )
}

/** A command that a function carries out in the page. */
function inPage(action, listArguments) {
  return async (workspace, params) => {
    const tab = await requireTab(workspace, params.tabId)
    await requireSite(tab.url)
    await run(tab.id, action, listArguments(params))
    await wait(SETTLE_MS)
    await loaded(tab.id)
    return tab.id
  }
}

async function openTab(workspace, url, active) {
  const tab = await openTabIn(workspace, await requireAllowed(url), active === true)
  await loaded(tab.id)
  return tab.id
}

async function requireTab(workspace, tabId) {
  const tab = await findTab(workspace, tabId)
  if (!tab) throw new Error('No tab is open in this workspace')
  return tab
}

async function findAnyTab(tabId) {
  const tab = await chrome.tabs.get(tabId).catch(() => null)
  if (!tab) throw new Error(`No tab ${tabId}`)
  await requireSite(tab.url)
  return tab
}

async function describeWorkspace(workspace, tabId, maxText) {
  const tab = await findTab(workspace, tabId)
  if (tab) await rememberTab(workspace, tab.id)
  const tabs = (await tabsOf(workspace)).map(({ id, title, url, pendingUrl }) => ({
    id,
    browserTabId: id,
    title,
    url: url || pendingUrl,
    active: id === tab?.id,
  }))
  const reply = { workspaceKey: workspace.key, tabs }
  if (!tab) return reply
  const page = (await siteIsAllowed(tab.url))
    ? await run(tab.id, describePage, [maxText, MAX_ELEMENTS]).catch(() => null) // the browser's own pages
    : null
  return { ...reply, browserTabId: tab.id, url: tab.url, title: tab.title, text: '', elements: [], ...page }
}

async function run(tabId, func, args) {
  const [frame] = await chrome.scripting.executeScript({
    target: { tabId },
    func,
    args: args.map((value) => value ?? null),
  })
  if (frame?.result?.fault) throw new Error(frame.result.fault)
  return frame?.result
}

async function loaded(tabId) {
  const deadline = Date.now() + LOAD_MS
  while (Date.now() < deadline) {
    const tab = await chrome.tabs.get(tabId).catch(() => null)
    if (tab?.status !== 'loading') return
    await wait(100)
  }
}
