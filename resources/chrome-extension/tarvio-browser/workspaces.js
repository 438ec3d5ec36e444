/** Groups of tabs, each of which belongs to one chat or agent. */

/** By workspace: its last command, after which the next one comes. */
const turns = new Map()

/** Two commands at once would make two groups. */
export function inTurn({ key }, run) {
  const turn = (turns.get(key) ?? Promise.resolve()).then(run)
  turns.set(
    key,
    turn.catch(() => {}),
  )
  return turn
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
    const tab = tabs.find(({ id }) => id === tabId)
    if (!tab) throw new Error(`No tab ${tabId} in this workspace`)
    return tab
  }
  const { tabId: latest } = await read(workspace)
  return tabs.find(({ id }) => id === latest) ?? tabs[0]
}

export async function openTabIn(workspace, url, active) {
  const [neighbour] = await tabsOf(workspace)
  const tab = await createTab({ url, active, ...(neighbour && { windowId: neighbour.windowId }) })
  const groupId = await chrome.tabs.group({ tabIds: [tab.id], ...(neighbour && { groupId: neighbour.groupId }) })
  if (!neighbour) await chrome.tabGroups.update(groupId, { title: workspace.label, color: workspace.color })
  await write(workspace, { groupId, tabId: tab.id })
  return tab
}

/** The browser may run without a window. */
async function createTab(options) {
  const windows = await chrome.windows.getAll({ windowTypes: ['normal'] })
  if (windows.length > 0) return chrome.tabs.create(options)
  return (await chrome.windows.create({ url: options.url, focused: options.active })).tabs[0]
}

export async function closeWorkspace(workspace) {
  const tabs = await tabsOf(workspace)
  await chrome.tabs.remove(tabs.map(({ id }) => id))
  await chrome.storage.session.remove(storageKey(workspace))
  return { closed: tabs.length }
}
