import DOMPurify from 'dompurify'
import { useEffect, useState } from 'react'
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
      {icon ? (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: a picture in an element of its own has no accent; it was cleaned.
        <span dangerouslySetInnerHTML={{ __html: svgSize(icon, 18) }} />
      ) : (
        [...name][0]
      )}
    </span>
  )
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
