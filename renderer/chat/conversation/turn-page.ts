/** The last lines stay in sight. */
const SHARE_OF_VIEW = 0.9

/**
 * Lets whoever writes read on: the keys scroll the conversation, unless the draft is longer than its field and needs them
 * itself. Answers whether they did.
 */
export function turnPage(direction: 1 | -1): boolean {
  const list = document.querySelector('.conversation-list:not([inert] *)')
  const field = document.querySelector('.composer-field')
  if (!list || !field || field.scrollHeight > field.clientHeight) return false
  list.scrollBy(0, direction * SHARE_OF_VIEW * list.clientHeight)
  return true
}
