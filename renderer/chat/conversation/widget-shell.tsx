import { useEffect, useState } from 'react'
import { InlineWidget } from './inline-widget.tsx'

const REST_MS = 180

type WidgetShellProps = { code: string; onPrompt: (text: string) => void }

/** Runs a widget once its code has come to rest, so that one that is still being written does not start at each piece. */
export function WidgetShell({ code, onPrompt }: WidgetShellProps) {
  const [restingCode, setRestingCode] = useState<string>()
  useEffect(() => {
    const timer = setTimeout(() => setRestingCode(code), REST_MS)
    return () => clearTimeout(timer)
  }, [code])
  if (restingCode !== code) return <p className="widget-shell">Creating visualization…</p>
  return <InlineWidget code={code} title="widget" onPrompt={onPrompt} />
}
