/** Lists elements without the accessibility tree, for pages where that can't be had. */
export type LegacyPageSnapshot = {
  /**
   * At most 50, in the order of the document. `text` ends after 300 characters and is empty for a
   * password field, whose value must not leave the page. `label` is null when nothing names the
   * element.
   */
  elements: { tagName: string; role: string | null; text: string; label: string | null; disabled: boolean }[]
  viewport: { width: number; height: number }
  /**
   * Rounded, since browsers can report fractions of a pixel.
   */
  scroll: { x: number; y: number }
}

/**
 * Hidden elements are dropped before the cut to 50, or they would use up places. A label comes
 * from `aria-label`, then a `label` element, then the placeholder, then the title. `CSS.escape` is
 * needed for ids such as "a:b", which would otherwise make the selector invalid and throw.
 */
export const LEGACY_SNAPSHOT_SCRIPT = `(() => {
  const selector = 'a[href], button, input, textarea, select, [role=button], [role=link], [contenteditable=true], [tabindex]'
  const tidy = (text) => String(text ?? '').trim().slice(0, 300)
  const labelOf = (element) => {
    const label = element.getAttribute('aria-label')
    if (label) return label
    const named = element.id && document.querySelector('label[for="' + CSS.escape(element.id) + '"]')
    if (named) return tidy(named.textContent) || null
    return element.getAttribute('placeholder') || element.getAttribute('title') || null
  }
  const isShown = (element) => {
    const { width, height } = element.getBoundingClientRect()
    const style = getComputedStyle(element)
    return (width !== 0 || height !== 0) && style.display !== 'none' && style.visibility !== 'hidden' && style.opacity !== '0'
  }
  return {
    elements: [...document.querySelectorAll(selector)].filter(isShown).slice(0, 50).map((element) => ({
      tagName: element.tagName.toLowerCase(),
      role: element.getAttribute('role'),
      text: element.type === 'password' ? '' :
        tidy(/^(?:INPUT|TEXTAREA)$/.test(element.tagName) ? element.value : element.innerText || element.textContent),
      label: labelOf(element),
      disabled: element.disabled === true || element.getAttribute('aria-disabled') === 'true',
    })),
    viewport: { width: innerWidth, height: innerHeight },
    scroll: { x: Math.round(scrollX), y: Math.round(scrollY) },
  }
})()`
