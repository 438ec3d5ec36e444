/** What the app can ask for. Workspaces are groups of tabs; nothing in them reaches the user's other tabs. */
import { act, ask, goOn, loaded, wait } from './pages.js'
import { addSiteRule, listSiteRules, removeSiteRule, requireAllowed, requireSite, siteIsAllowed } from './site-rules.js'
import { currentNumberOf, firstNumbersOf } from './tab-numbers.js'
import { closeWorkspace, findTab, inTurn, openTabIn, rememberTab, tabsOf } from './workspaces.js'

/** Pages answer a click or a key a little later. */
const SETTLE_MS = 300
/** The browser lets their timers run but once a second while another tab is in front. */
const HIDDEN_SETTLE_MS = 1_100
/** The browser takes two pictures a second at most. */
const PICTURE_MS = 500
const SHORT_TEXT = 4_000
const LONG_TEXT = 20_000
const MAX_ELEMENTS = 60
const MAX_WAIT_MS = 8_000
const MAX_ICON_LENGTH = 10_000
const MAX_ADDRESS = 2_000

export const COMMANDS = {
  ...workspaceCommands({
    ensure_workspace: async (workspace, { url }) =>
      url || (await tabsOf(workspace)).length === 0 ? openTab(workspace, url || 'about:blank', false) : {},
    tabs_context: () => ({}),
    open_tab: (workspace, { url, active }) => openTab(workspace, url, active),
    async navigate(workspace, { url, tabId }) {
      const address = await requireAllowed(url)
      const tab = await findTab(workspace, tabId)
      if (!tab) return openTab(workspace, address, false)
      await chrome.tabs.update(tab.id, { url: address })
      await wait(SETTLE_MS) // it takes a moment to begin
      await loaded(tab.id)
      return { tabId: tab.id }
    },
    async focus_tab(workspace, { tabId }) {
      const tab = await requireTab(workspace, tabId)
      await chrome.tabs.update(tab.id, { active: true })
      await chrome.windows.update(tab.windowId, { focused: true })
      return { tabId: tab.id }
    },
    async close_tab(workspace, { tabId }) {
      await chrome.tabs.remove((await requireTab(workspace, tabId)).id)
    },
    dom_snapshot: lookAt,
    list_elements: lookAt,
    read_page: lookAt,
    click: inPage('clickElement', ({ selector, text }) => [selector, text]),
    type: inPage('typeText', ({ selector, text, clear, submit }) => [selector, text, clear, submit]),
    select: inPage('selectOption', ({ selector, text, value, optionText }) => [selector, text, value, optionText]),
    scroll: inPage('scrollPage', ({ direction, amount, selector, text }) => [direction, amount, selector, text]),
    async wait_for(workspace, { selector, text, timeout, tabId }) {
      const tab = await requireTab(workspace, tabId)
      await requireSite(tab.url)
      const deadline = Date.now() + Math.min(timeout, MAX_WAIT_MS)
      for (;;) {
        // A page that is just being left answers nothing.
        const { isThere, fault } = await ask(tab.id, 'isElementThere', [selector, text]).catch(() => ({}))
        if (isThere) return { tabId: tab.id }
        if (fault) throw new Error(fault)
        if (Date.now() > deadline) throw new Error(`Nothing of that kind came within ${timeout} ms`)
        await wait(200)
      }
    },
  }),
  close_workspace: ({ workspace }) => inTurn(workspace, () => closeWorkspace(workspace)),

  async list_all_tabs() {
    const tabs = await chrome.tabs.query({})
    const ids = await firstNumbersOf(tabs.map(({ id }) => id))
    return {
      tabs: tabs.map(({ url = '', title = '', favIconUrl = '' }, at) => ({
        tabId: ids[at],
        url,
        title,
        ...(favIconUrl && favIconUrl.length < MAX_ICON_LENGTH && { favIconUrl }),
      })),
    }
  },
  async read_tab({ tabId }) {
    const tab = await findAnyTab(tabId)
    const { text, truncated } = await act(tab.id, 'describePage', [LONG_TEXT, 0])
    return { tabId, url: tab.url, title: tab.title, text, truncated }
  },
  // One after the other, or the wrong tab would be in front in the end.
  screenshot_tab: ({ tabId }) => inTurn({ key: 'pictures' }, () => takePicture(tabId)),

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
          const { tabId, ...facts } = (await carryOut(workspace, params)) ?? {}
          const maxText = method === 'read_page' ? LONG_TEXT : SHORT_TEXT
          return { ...(await describeWorkspace(workspace, tabId, [maxText, MAX_ELEMENTS, params.skip])), ...facts }
        }),
    ]),
  )
}

/** A command that is carried out in the page. */
function inPage(action, listArguments) {
  return async (workspace, params) => {
    const tab = await requireTab(workspace, params.tabId)
    await requireSite(tab.url)
    const facts = await act(tab.id, action, listArguments(params))
    await goOn(tab.id)
    await wait(tab.active ? SETTLE_MS : HIDDEN_SETTLE_MS)
    await loaded(tab.id)
    return { ...facts, tabId: tab.id }
  }
}

async function openTab(workspace, url, active) {
  const tab = await openTabIn(workspace, await requireAllowed(url), active === true)
  await loaded(tab.id)
  return { tabId: tab.id }
}

async function lookAt(workspace, { tabId }) {
  return { tabId: (await findTab(workspace, tabId))?.id }
}

async function requireTab(workspace, tabId) {
  const tab = await findTab(workspace, tabId)
  if (!tab) throw new Error('No tab is open in this workspace')
  return tab
}

async function findAnyTab(tabId) {
  const tab = await chrome.tabs.get(await currentNumberOf(tabId)).catch(() => null)
  if (!tab) throw new Error(`No tab ${tabId}`)
  await requireSite(tab.url)
  return tab
}

/** It may have gone meanwhile. */
const showTab = (tabId) => chrome.tabs.update(tabId, { active: true }).catch(() => {})

async function takePicture(tabId) {
  const tab = await findAnyTab(tabId)
  const findFront = async () => (await chrome.tabs.query({ windowId: tab.windowId, active: true }))[0]
  const front = await findFront()
  // The browser takes pictures of the front tab alone.
  if (front?.id !== tab.id) await showTab(tab.id)
  try {
    await wait(PICTURE_MS)
    await loaded(tab.id) // it may have slept until now
    const picture = await chrome.tabs.captureVisibleTab(tab.windowId, { format: 'jpeg', quality: 70 })
    if ((await findFront())?.id !== tab.id) throw new Error('No screenshot: another tab was opened meanwhile')
    return { imageBase64: picture.slice(picture.indexOf(',') + 1), mimeType: 'image/jpeg' }
  } finally {
    if (front && front.id !== tab.id && (await findFront())?.id === tab.id) await showTab(front.id)
  }
}

async function describeWorkspace(workspace, tabId, extent) {
  const known = await tabsOf(workspace)
  // What was done may have closed the tab.
  const tab = known.find(({ id }) => id === tabId) ?? (await findTab(workspace))
  if (tab) await rememberTab(workspace, tab.id)
  const tabs = known.map(({ id, title, url, pendingUrl }) => ({
    id,
    browserTabId: id,
    title,
    url: (url || pendingUrl)?.slice(0, MAX_ADDRESS),
    active: id === tab?.id,
  }))
  const reply = { workspaceKey: workspace.key, tabs }
  if (!tab) return reply
  const { title, url } = tabs.find(({ active }) => active)
  return { ...reply, browserTabId: tab.id, url, title, text: '', elements: [], ...(await describeTab(tab, extent)) }
}

/** What keeps a page from being read stands in place of its text. */
async function describeTab({ id, url, pendingUrl }, extent) {
  if (pendingUrl && pendingUrl !== url) return { text: `[Still waiting for ${pendingUrl.slice(0, MAX_ADDRESS)}]` }
  try {
    await requireSite(url)
    return await act(id, 'describePage', extent)
  } catch (error) {
    return { text: `[${error.message}]` }
  }
}
