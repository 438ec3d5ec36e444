/** Asks a page to do something. Pages may be busy for ever, show a dialog or never come: none of that may hold up the app. */

const ANSWER_MS = 6_000
const LOAD_MS = 8_000
/** Pictures and the like may hang for ever: then the text is enough. */
const TEXT_MS = 3_000

export const wait = (ms) => new Promise((done) => setTimeout(done, ms))

/** The browser lets tabs sleep that nobody looks at, and soon all those of a group that the user has folded up. */
async function wake(tabId) {
  const { discarded, frozen, groupId } = await chrome.tabs.get(tabId)
  if (frozen && groupId !== chrome.tabGroups.TAB_GROUP_ID_NONE) {
    await chrome.tabGroups.update(groupId, { collapsed: false })
  }
  if (!discarded) return
  await chrome.tabs.reload(tabId)
  await loaded(tabId)
}

/** Answers the fault as well. */
export async function ask(tabId, action, args) {
  await wake(tabId)
  const target = { tabId }
  const silence = wait(ANSWER_MS).then(() => {
    throw new Error(
      'The page does not answer: it is busy, or shows a dialog that only the user can close. Use another tab',
    )
  })
  const inject = (injection) =>
    Promise.race([chrome.scripting.executeScript({ target, injectImmediately: true, ...injection }), silence])
  try {
    await inject({ files: ['in-page.js'] })
    const [frame] = await inject({
      func: (name, values) => globalThis.actForTarvio?.(name, values),
      args: [action, args.map((value) => value ?? null)],
    })
    if (!frame?.result) throw new Error('The page was left meanwhile')
    return frame.result
  } catch (error) {
    // The browser's own pages, and those of its shop.
    if (/cannot (access|be scripted)/i.test(error.message)) throw new Error(`permission denied: ${error.message}`)
    throw error
  }
}

export async function act(tabId, action, args) {
  const { fault, ...answer } = await ask(tabId, action, args)
  if (fault) throw new Error(fault)
  return answer
}

/** Lets the page do what the last action has prepared. It may answer only when the user has closed a dialog. */
export async function goOn(tabId) {
  const run = (func, world) =>
    chrome.scripting.executeScript({ target: { tabId }, injectImmediately: true, func, world }).catch(() => {})
  await Promise.race([run(openWindowsHere, 'MAIN'), wait(ANSWER_MS)])
  void run(() => globalThis.goOnForTarvio?.(), 'ISOLATED')
}

/** Runs in the page. The browser lets it open no window, since it was not the user who clicked. */
function openWindowsHere() {
  const { open } = window
  if (open.isForTarvio) return
  const openHere = (address) => {
    if (address && !`${address}`.startsWith('about:')) window.location.assign(address)
    return window
  }
  window.open = Object.assign(openHere, { isForTarvio: true })
  setTimeout(() => {
    window.open = open
  }, 1_000)
}

export async function loaded(tabId) {
  const startedAt = Date.now()
  for (;;) {
    const tab = await chrome.tabs.get(tabId).catch(() => null)
    const waited = Date.now() - startedAt
    if (tab?.status !== 'loading' || waited > LOAD_MS) return
    if (waited > TEXT_MS && !tab.pendingUrl) return
    await wait(100)
  }
}
