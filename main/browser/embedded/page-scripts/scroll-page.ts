/**
 * Runs on a document. Scrolls it and answers how far down it is; null where nothing scrolls. Many applications fill the window and
 * scroll only a part of themselves, and a dialog holds the page behind it still: there it is the part in the middle, as under the
 * wheel of a user, or else the largest. With `skipsFrames`, a frame in the middle counts for nothing; without, it comes first.
 */
export const SCROLL_PAGE_SCRIPT = `async function (distance, skipsFrames) {
  const page = document.scrollingElement ?? document.documentElement
  const overflowOf = (element) => getComputedStyle(element).overflowY
  const isHeldStill = [document.documentElement, document.body].some((root) => root && overflowOf(root) === 'hidden')
  const scrolls = (area) => area.scrollHeight > area.clientHeight && /auto|scroll/.test(overflowOf(area))
  const findPart = () => {
    const middle = document.elementFromPoint(innerWidth / 2, innerHeight / 2)
    let area = middle
    while (area && !scrolls(area)) area = area.parentElement
    if (!area && !skipsFrames && middle?.localName === 'iframe') return null
    const size = ({ clientWidth, clientHeight }) => clientWidth * clientHeight
    return area ?? [...document.querySelectorAll('body *')].filter(scrolls).sort((a, b) => size(b) - size(a))[0]
  }
  const area = page.scrollHeight > page.clientHeight && !isHeldStill ? page : findPart()
  if (!area) return null
  area.scrollBy({ top: distance, left: 0, behavior: 'instant' })
  // Long lists draw their next rows only then.
  await new Promise((drawn) => {
    requestAnimationFrame(() => requestAnimationFrame(drawn))
    setTimeout(drawn, 1000)
  })
  return Math.round(area.scrollTop)
}`
