import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { settle } from '../../window-bridge/result.ts'
import { EmptyState, IconButton, icons, Loading, OneLine, PanelPage } from '../kit/index.ts'
import { isActiveTabBusy } from '../state/session-selectors.ts'
import { useSessionStore } from '../stores.ts'
import { CallTurns } from './call-turns.ts'
import { injectOrbSdkIntoHtml } from './orb-document.ts'
import { answerOrb } from './orb-messages.ts'
import './orb-panel-view.css'

/** Without a pause. One that says more keeps the whole overlay from its work, and the user from closing it. */
const MAX_MESSAGES = 30_000
/** One that only draws without end leaves no pause either. */
const MAX_COUNT_MS = 10_000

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
  const [stopped, setStopped] = useState<string>()
  const isChatBusy = useSessionStore(isActiveTabBusy)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the user may have had the chat change the orb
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
  }, [orbId, isChatBusy])
  if (!page) return <Loading text="Loading orb panel..." />
  if (page === stopped) {
    return (
      <EmptyState
        failed
        icon={icons.stop}
        title="This orb was stopped"
        hint="It asked for so much that nothing else could go on."
      />
    )
  }
  // Another text gets another frame: what the earlier page has asked is not answered to the new one.
  return <OrbFrame key={page} orbId={orbId} name={name} page={page} onFlood={() => setStopped(page)} />
}

type OrbFrameProps = { orbId: string; name: string; page: string; onFlood: () => void }

function OrbFrame({ orbId, name, page, onFlood }: OrbFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const said = useRef(0)
  const [turns] = useState(() => new CallTurns())
  const receive = useEffectEvent(({ source, data }: MessageEvent<unknown>) => {
    const orb = frame.current?.contentWindow
    if (!orb || source !== orb) return
    if (said.current === 0) requestIdleCallback(() => (said.current = 0), { timeout: MAX_COUNT_MS })
    if (++said.current > MAX_MESSAGES) {
      turns.end()
      return flushSync(onFlood) // what is drawn later waits behind all the messages
    }
    const isClicked = navigator.userActivation.isActive && document.activeElement === frame.current
    const post = (message: object) => orb.postMessage(message, '*')
    turns.add(() => answerOrb({ orbId, bridge: tarvio, post, isClicked }, data))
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
