import DOMPurify from 'dompurify'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { settle } from '../../window-bridge/result.ts'
import './orb-picture.css'

/** An orb's icon in the accent's colour, or the first letter of its name. */
export function OrbImg({ orbId, name }: { orbId: string; name: string }) {
  const [icon, setIcon] = useState<string | null>(null)
  useEffect(() => {
    let isShown = true
    setIcon(null)
    void settle(tarvio.getOrbIcon(orbId)).then((read) => {
      if (isShown && read.ok && read.value) setIcon(cleanIcon(read.value))
    })
    return () => {
      isShown = false
    }
  }, [orbId])
  return (
    <span className="orb-picture" aria-hidden>
      {icon ? <Drawing svg={svgSize(icon, 18)} /> : [...name][0]}
    </span>
  )
}

/** An image element would have no accent. In a tree of its own, no icon takes the colours that another one has named alike. */
function Drawing({ svg }: { svg: string }) {
  const place = useRef<HTMLSpanElement>(null)
  useLayoutEffect(() => {
    const host = place.current!
    const root = host.shadowRoot ?? host.attachShadow({ mode: 'open' })
    root.innerHTML = svg
  }, [svg])
  return <span ref={place} />
}

/** With the size as attributes of its root element. */
export function svgSize(svg: string, size: number): string {
  return svg.replace('<svg', () => `<svg width="${size}" height="${size}"`)
}

/** Becomes part of the app's page, so nothing may remain that runs, loads or styles anything there. */
function cleanIcon(svg: string): string {
  return cleaner.sanitize(svg, { USE_PROFILES: { svg: true, svgFilters: true }, FORBID_TAGS: ['style', 'image'] })
}

const cleaner = DOMPurify(window)
cleaner.addHook('uponSanitizeAttribute', (_element, attribute) => {
  const { attrName, attrValue } = attribute
  const isReference = /(^|:)href$/.test(attrName)
  if (isReference ? !attrValue.startsWith('#') : reachesOutside(attrValue)) attribute.keepAttr = false
})

/** A backslash could hide any of it. */
function reachesOutside(value: string): boolean {
  return /\\|image-set|image\(|url\((?!\s*["']?#)/i.test(value)
}
