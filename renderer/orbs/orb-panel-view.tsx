import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { settle } from '../../window-bridge/result.ts'
import { IconButton, icons, Loading, OneLine, PanelPage } from '../kit/index.ts'
import { useSessionStore } from '../stores.ts'
import { injectOrbSdkIntoHtml } from './orb-document.ts'
import { answerOrb } from './orb-messages.ts'
import './orb-panel-view.css'

type OrbPanelViewProps = { orbId: string; onClose: () => void }

/** One orb at work, in a frame that reaches the app only through this panel. */
export function OrbPanelView({ orbId, onClose }: OrbPanelViewProps) {
  const name = useSessionStore(
    (state) => state.installedOrbs.find(({ manifest }) => manifest.id === orbId)?.manifest.name ?? orbId,
  )
  return (
    <PanelPage label={name} className="orb-panel">
      <header>
        <h2>
          <OneLine>{name}</OneLine>
        </h2>
        <IconButton place="header" icon={icons.close} label="Close orb" onClick={onClose} />
      </header>
      <OrbPage key={orbId} orbId={orbId} name={name} />
    </PanelPage>
  )
}

function OrbPage({ orbId, name }: { orbId: string; name: string }) {
  const [page, setPage] = useState<string | null>(null)
  useEffect(() => {
    let isShown = true
    const load = async () => {
      const read = await settle(tarvio.getOrbPanel(orbId))
      if (isShown) setPage(read.ok ? read.value : null)
    }
    void load()
    const off = tarvio.onOrbUpdated((manifest) => {
      if (manifest.id === orbId) void load()
    })
    return () => {
      isShown = false
      off()
    }
  }, [orbId])
  if (!page) return <Loading text="Loading orb panel..." />
  // Another text gets another frame: what the earlier page has asked is not answered to the new one.
  return <OrbFrame key={page} orbId={orbId} name={name} page={page} />
}

function OrbFrame({ orbId, name, page }: { orbId: string; name: string; page: string }) {
  const frame = useRef<HTMLIFrameElement>(null)
  const receive = useEffectEvent(({ source, data }: MessageEvent<unknown>) => {
    const orb = frame.current?.contentWindow
    if (!orb || source !== orb) return
    const isClicked = navigator.userActivation.isActive && document.activeElement === frame.current
    answerOrb({ orbId, bridge: tarvio, post: (message) => orb.postMessage(message, '*'), isClicked }, data)
  })
  useEffect(() => {
    const post = (message: object) => frame.current?.contentWindow?.postMessage(message, '*')
    const offs = [
      tarvio.onThemeChange((isDark) => post({ type: 'orb_theme_update', theme: isDark ? 'dark' : 'light' })),
      tarvio.onOrbToolCall(({ orbId: called, toolCallId, toolName, args }) => {
        if (called === orbId) post({ type: 'orb_tool_call', toolCallId, toolName, args })
      }),
    ]
    addEventListener('message', receive)
    return () => {
      removeEventListener('message', receive)
      for (const off of offs) off()
    }
  }, [orbId])
  return (
    <iframe
      ref={frame}
      title={name}
      sandbox="allow-scripts"
      // Or it could take what the user types elsewhere.
      allow="focus-without-user-activation 'none'"
      srcDoc={injectOrbSdkIntoHtml(page)}
    />
  )
}
