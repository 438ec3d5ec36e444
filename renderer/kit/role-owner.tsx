import { useId, useLayoutEffect, useRef } from 'react'

type RoleOwnerProps = {
  role: 'menu' | 'tablist'
  label: string
  /** A selector of the rows or tabs in the box around this element. */
  owns: string
}

/**
 * A menu may hold no search field, and a list of tabs no close buttons. So the box around them has neither role: this empty
 * element has it, and names what belongs to it.
 */
export function RoleOwner({ role, label, owns }: RoleOwnerProps) {
  const element = useRef<HTMLDivElement>(null)
  const id = useId()
  useLayoutEffect(() => {
    const owner = element.current!
    const box = owner.parentElement!
    let named = 0
    const nameOwned = () => {
      const owned = [...box.querySelectorAll(owns)]
      for (const item of owned) item.id ||= `${id}-${named++}`
      owner.setAttribute('aria-owns', owned.map((item) => item.id).join(' '))
    }
    nameOwned()
    const observer = new MutationObserver(nameOwned)
    observer.observe(box, { childList: true, subtree: true })
    return () => observer.disconnect()
  }, [owns, id])
  // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles have a label.
  return <div ref={element} role={role} aria-label={label} style={{ position: 'absolute' }} />
}
