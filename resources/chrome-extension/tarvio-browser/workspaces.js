/** Groups of tabs, each of which belongs to one chat or agent. */
import { wait } from './pages.js'
import { currentNumberOf } from './tab-numbers.js'

/** By workspace: its last command, after which the next one comes. */
const turns = new Map()

/** The app gives up after 20 seconds. What is carried out later than that, it would ask for again. */
const MAX_TURN_MS = 19_000

/** Two commands at once would make two groups. */
export function inTurn({ key }, run) {
  const turn = (turns.get(key) ?? Promise.resolve()).then(() => Promise.race([run(), giveUp()]))
  turns.set(
    key,
    turn.catch(() => {}),
  )
  return turn
}

async function giveUp() {
  await wait(MAX_TURN_MS)
  throw new Error('The browser does not answer')
}

/** Groups keep their number until the browser ends, and so does this storage. */
const storageKey = ({ key }) => `workspace ${key}`

async function read(workspace) {
  const key = storageKey(workspace)
  return (await chrome.storage.session.get(key))[key] ?? {}
}

async function write(workspace, changes) {
  await chrome.storage.session.set({ [storageKey(workspace)]: { ...(await read(workspace)), ...changes } })
}

export const rememberTab = (workspace, tabId) => write(workspace, { tabId })

export async function tabsOf(workspace) {
  const { groupId } = await read(workspace)
  return groupId === undefined ? [] : chrome.tabs.query({ groupId })
}

/** Without an id, the one that was last worked in. */
export async function findTab(workspace, tabId) {
  const tabs = await tabsOf(workspace)
  if (tabId !== null && tabId !== undefined) {
    const current = await currentNumberOf(tabId)
    const tab = tabs.find(({ id }) => id === current)
    if (!tab) throw new Error(`No tab ${tabId} in this workspace`)
    return tab
  }
  const latest = await currentNumberOf((await read(workspace)).tabId)
  return tabs.find(({ id }) => id === latest) ?? tabs[0]
}

export async function openTabIn(workspace, url, active) {
  const [neighbour] = await tabsOf(workspace)
  const tab = await createTab({ url, active, ...(neighbour && { windowId: neighbour.windowId }) })
  try {
    const groupId = await joinGroup(workspace, tab, neighbour?.groupId)
    await write(workspace, { groupId, tabId: tab.id })
    return tab
  } catch (error) {
    await chrome.tabs.remove(tab.id) // it would stay among the user's own
    throw error
  }
}

/** Makes the group where there is none, also when the user has closed it just now. */
async function joinGroup({ label, color }, { id, windowId }, groupId) {
  const tabIds = [id]
  const joined = groupId === undefined ? null : await chrome.tabs.group({ tabIds, groupId }).catch(() => null)
  if (joined !== null) return joined
  const made = await chrome.tabs.group({ tabIds, createProperties: { windowId } })
  await chrome.tabGroups.update(made, { title: label, color })
  return made
}

/** In the window that the user has used last. The browser may also run without any. */
async function createTab(options) {
  const window = await chrome.windows.getLastFocused({ windowTypes: ['normal'] }).catch(() => null)
  if (window) return chrome.tabs.create({ windowId: window.id, ...options })
  return (await chrome.windows.create({ url: options.url, focused: options.active })).tabs[0]
}

export async function closeWorkspace(workspace) {
  const tabs = await tabsOf(workspace)
  await chrome.tabs.remove(tabs.map(({ id }) => id))
  await chrome.storage.session.remove(storageKey(workspace))
  return { closed: tabs.length }
}
