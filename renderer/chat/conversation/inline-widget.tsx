import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { getColors } from '../../state/design-tokens.ts'
import { useThemeStore } from '../../state/theme.ts'
import { WIDGET_PROMPT, WIDGET_RESIZE, widgetDocument } from './widget-document.ts'
import { WidgetHeight } from './widget-height.ts'
import './inline-widget.css'

type InlineWidgetProps = {
  /** HTML or SVG. */
  code: string
  title: string
  /** Called when the user makes the widget say something. */
  onPrompt: (text: string) => void
}

/** Runs a widget in a frame that follows its height. */
export function InlineWidget({ code, title, onPrompt }: InlineWidgetProps) {
  const isDark = useThemeStore((state) => state.isDark)
  const content = useMemo(() => widgetDocument(code, getColors(isDark), isDark), [code, isDark])
  const frame = useRef<HTMLIFrameElement>(null)
  const [height, setHeight] = useState<number>()
  const [reports] = useState(() => new WidgetHeight(setHeight))

  const receive = useEffectEvent(({ source, data }: MessageEvent<unknown>) => {
    if (!frame.current || source !== frame.current.contentWindow || typeof data !== 'object' || data === null) return
    const message: { type?: unknown; height?: unknown; text?: unknown } = data
    if (message.type === WIDGET_RESIZE && typeof message.height === 'number') reports.follow(message.height)
    // Only a click in the widget lets it speak; its script alone could do so at every loading.
    const isClicked = navigator.userActivation.isActive && document.activeElement === frame.current
    if (message.type === WIDGET_PROMPT && typeof message.text === 'string' && isClicked) onPrompt(message.text)
  })
  useEffect(() => {
    addEventListener('message', receive)
    return () => removeEventListener('message', receive)
  }, [])

  return (
    <iframe
      ref={frame}
      className="inline-widget"
      title={title}
      sandbox="allow-scripts"
      // Or it could take what the user types, and the press of Enter that sent the question, for its own.
      allow="focus-without-user-activation 'none'"
      srcDoc={content}
      style={{ height }}
    />
  )
}
