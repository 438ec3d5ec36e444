/** Draws numbers on elements before a picture is taken, so that a model that sees it can name them. */
export type GroundingOverlayItem = { label_index: number; bbox: { x: number; y: number; w: number; h: number } }

/**
 * Finds the marks by their attribute, so elements of the page stay untouched. The style sheet
 * carries it too: after three drawn boxes it removes and counts seven nodes, two for each box and
 * the sheet. Being a complete expression, it runs alone as well as inside the drawing script.
 */
export const GROUNDING_OVERLAY_CLEAR_SCRIPT = `(() => {
  try {
    const marks = document.querySelectorAll('[data-tarvio-ground]')
    for (const mark of marks) mark.remove()
    return marks.length
  } catch {
    return 0
  }
})()`

/**
 * Old marks go first, so repeated calls don't pile up. The boxes are `fixed`, so each `bbox` has
 * to be in pixels of the view, not of the whole page, and they don't follow when it scrolls.
 * `!important` holds off the page's own rules, and without `pointer-events:none` the marks would
 * catch clicks and hit tests. A number stands inside the top of its box, at 52 for y 50; where
 * that would be above the view, as with y -10 and height 40, it goes below the box, at 32.
 */
export const GROUNDING_OVERLAY_SCRIPT = `(items) => {
  try {
    ${GROUNDING_OVERLAY_CLEAR_SCRIPT}
    const add = (tag, mark, className) => {
      const node = document.createElement(tag)
      node.setAttribute('data-tarvio-ground', mark)
      if (className) node.className = className
      document.documentElement.append(node)
      return node
    }
    const rule = (name, declarations) =>
      '.' + name + '{' + declarations.map((declaration) => declaration + ' !important').join(';') + '}'
    add('style', 'style').textContent = rule('tarvio-ground-box', [
      'position:fixed', 'z-index:2147483646', 'border:2px solid #ff0000', 'background:rgba(255,0,0,0.08)',
      'pointer-events:none', 'box-sizing:border-box', 'border-radius:2px',
    ]) + rule('tarvio-ground-label', [
      'position:fixed', 'z-index:2147483647', 'background:#ff0000', 'color:#ffffff', 'font:bold 11px/1 system-ui,sans-serif',
      'padding:2px 5px', 'border-radius:3px', 'pointer-events:none', 'box-shadow:0 1px 2px rgba(0,0,0,0.4)',
    ])
    for (const { label_index, bbox } of items) {
      if (!bbox) continue
      const box = add('div', 'box', 'tarvio-ground-box')
      Object.assign(box.style, {
        left: bbox.x + 'px', top: bbox.y + 'px', width: bbox.w + 'px', height: bbox.h + 'px',
      })
      const label = add('div', 'label', 'tarvio-ground-label')
      label.textContent = String(label_index)
      label.style.left = bbox.x + 2 + 'px'
      label.style.top = (bbox.y + 2 < 0 ? bbox.y + bbox.h + 2 : bbox.y + 2) + 'px'
    }
    return items.length
  } catch {
    return 0
  }
}`

/** How much of the view is canvas, video or frames, whose contents have no names. */
export const MEDIA_COVERAGE_SCRIPT = `(() => {
  try {
    const width = innerWidth || document.documentElement.clientWidth
    const height = innerHeight || document.documentElement.clientHeight
    if (width * height <= 0) return 0
    let covered = 0
    for (const element of document.querySelectorAll('canvas, video, iframe')) {
      const box = element.getBoundingClientRect()
      const shownWidth = Math.min(box.right, width) - Math.max(box.left, 0)
      const shownHeight = Math.min(box.bottom, height) - Math.max(box.top, 0)
      if (shownWidth > 0 && shownHeight > 0) covered += shownWidth * shownHeight
    }
    return covered / (width * height)
  } catch {
    return 0
  }
})()`
