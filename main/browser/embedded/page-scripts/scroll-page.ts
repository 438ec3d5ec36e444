/**
 * Scrolls the page and answers how far down it is. Many applications fill the window and scroll only a part of themselves: there it
 * is the one in the middle, as under the wheel of a user.
 */
export const SCROLL_PAGE_SCRIPT = `(distance) => {
  const way = { top: distance, left: 0, behavior: 'instant' }
  scrollBy(way)
  const page = document.scrollingElement ?? document.documentElement
  if (page.scrollHeight > page.clientHeight) return Math.round(scrollY)
  const scrolls = (area) =>
    area.scrollHeight > area.clientHeight && /auto|scroll/.test(getComputedStyle(area).overflowY)
  let area = document.elementFromPoint(innerWidth / 2, innerHeight / 2)
  while (area && !scrolls(area)) area = area.parentElement
  area?.scrollBy(way)
  return Math.round(area ? area.scrollTop : scrollY)
}`
