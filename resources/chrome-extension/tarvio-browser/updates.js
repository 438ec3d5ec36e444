const FILES = [
  'manifest.json',
  'background.js',
  'commands.js',
  'icon.png',
  'in-page.js',
  'pages.js',
  'site-rules.js',
  'tab-numbers.js',
  'updates.js',
  'workspaces.js',
]

/**
 * Each start of the app puts its own version of these files in place. The browser goes on with those that it has loaded before,
 * even when it starts anew, until the extension is loaded again.
 */
export async function followUpdate() {
  const texts = await Promise.all(FILES.map(async (name) => (await fetch(chrome.runtime.getURL(name))).text()))
  const files = texts.join('\n')
  const { loadedFiles } = await chrome.storage.local.get('loadedFiles')
  if (files === loadedFiles) return
  await chrome.storage.local.set({ loadedFiles: files })
  if (loadedFiles) chrome.runtime.reload()
}
