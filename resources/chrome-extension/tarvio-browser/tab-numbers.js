/** A tab that the browser puts to sleep gets another number. For the app it keeps the one that it had first. */

const firstKey = (id) => `first number of tab ${id}`
const currentKey = (firstId) => `current number of tab ${firstId}`

export async function firstNumbersOf(ids) {
  const known = await chrome.storage.session.get(ids.map(firstKey))
  return ids.map((id) => known[firstKey(id)] ?? id)
}

export async function currentNumberOf(firstId) {
  const key = currentKey(firstId)
  return (await chrome.storage.session.get(key))[key] ?? firstId
}

chrome.tabs.onReplaced.addListener(async (id, earlierId) => {
  const [firstId] = await firstNumbersOf([earlierId])
  await chrome.storage.session.set({ [firstKey(id)]: firstId, [currentKey(firstId)]: id })
})
