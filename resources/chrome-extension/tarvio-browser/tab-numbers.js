/** A tab that the browser puts to sleep gets another number. For the app it keeps the one that it had first. */

const firstKey = (id) => `first number of tab ${id}`
const currentKey = (firstId) => `current number of tab ${firstId}`

export async function firstNumbersOf(ids) {
  const known = await chrome.storage.session.get(ids.map(firstKey))
  return ids.map((id) => known[firstKey(id)] ?? id)
}

/** For any number that the tab has had: models also know later ones than the first. */
export async function currentNumberOf(id) {
  const [firstId] = await firstNumbersOf([id])
  const key = currentKey(firstId)
  return (await chrome.storage.session.get(key))[key] ?? id
}

chrome.tabs.onReplaced.addListener(async (id, earlierId) => {
  const [firstId] = await firstNumbersOf([earlierId])
  await chrome.storage.session.set({ [firstKey(id)]: firstId, [currentKey(firstId)]: id })
})
