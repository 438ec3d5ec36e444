/*
 * Shows the office scene in a frame and keeps both sides informed. Agents of the chosen department
 * are sent to the scene after each drawing and again shortly after its page has loaded, while the
 * scene's messages about its editor are written into the editor store. A server store, checked at
 * intervals, decides whether the frame is shown, replaced or covered by the offline notice.
 * Nothing is sent until the present frame has loaded, so the order of load, record and send
 * matters.
 */
import { useEffect, useRef, useState } from 'react'
import { Button, EmptyState, icons, Loading, Menu, MenuRow, PickerButton, usePopUp } from '../../kit/index.ts'
import { NOTHING_SELECTED } from '../../state/editor-store.ts'
import { openSceneServer, useDepartmentStore, useEditorStore, useSprites } from '../../stores.ts'
import { getDepartmentDisplayName, staffOf } from '../chart-view.ts'
import { currentAgents } from '../departments/shown.ts'
import { useTarvioAgents } from '../use-tarvio-agents.ts'
import {
  agentsMessage,
  DEFAULT_WORLD,
  normalizeInventory,
  normalizeSelection,
  ROOMLET_BASE,
  sceneAddress,
} from './scene-messages.ts'
import './office.css'

const CHECK_INTERVAL_MS = 10_000
/** The scene may still be starting when its page has loaded. */
const SENT_AFTER_LOAD_MS = [1_500, 3_000]
const ALL = 'All Divisions'

/** Shows the agents at work, as figures in an office. Another program draws it, in a frame. */
export function Office() {
  const { agents: all } = useTarvioAgents()
  const departments = useDepartmentStore((state) => state.departments)
  const activeOrgId = useDepartmentStore((state) => state.activeOrgId)
  const editing = useEditorStore((state) => state.editing)
  // Passed as a function, so that it runs for the first drawing and the resulting store is kept
  // while the page is open.
  const [useSceneServer] = useState(openSceneServer)
  const server = useSceneServer()
  const { trigger, popUp } = usePopUp()
  const [choice, setChoice] = useState({ orgId: activeOrgId, departmentId: '' })
  // Department ids belong to one organisation, so the choice is dropped when another becomes
  // active. Setting state while drawing makes React draw again before the old choice is shown, and
  // the condition no longer holds the second time.
  if (choice.orgId !== activeOrgId) setChoice({ orgId: activeOrgId, departmentId: '' })
  const frame = useRef<HTMLIFrameElement>(null)
  // The frame element that last reported a load. It differs from `frame` from the moment a new
  // frame is mounted until that one has loaded.
  const loadedFrame = useRef<HTMLIFrameElement>(null)
  /** As `loads` counts them. */
  const [lastLoaded, setLastLoaded] = useState(-1)

  // An empty id, or that of a department that no longer exists, finds nothing, which means all
  // divisions.
  const department = departments.find(({ id }) => id === choice.departmentId)
  const agents = currentAgents(all).filter(({ id }) => !department || staffOf(department).includes(id))
  const address = sceneAddress(department?.roomletWorldId || DEFAULT_WORLD)

  // Both the frame and the status are read when the message is sent, not when the page was drawn,
  // so calls from timers and promises are judged by the present state.
  const tell = (message: object) => {
    // Whatever else stands in the frame is not told, and the browser complains of each attempt.
    const showsScene = loadedFrame.current === frame.current && useSceneServer.getState().status !== 'offline'
    // The target origin makes the browser withhold the message if the frame has gone to another
    // address.
    if (showsScene) frame.current?.contentWindow?.postMessage(message, ROOMLET_BASE)
  }
  const tellAgents = () => tell(agentsMessage(agents, useSprites.getState().getAgentSprite))
  // At each drawing, so that the scene has all that has changed, and what it may have missed.
  useEffect(() => {
    // The sprites are fetched first, because the message names one for each agent.
    void useSprites.getState().syncSpriteMapFromMain().then(tellAgents)
  })
  // The window is looked up at each message, so one listener serves every later frame too.
  useEffect(() => followScene(() => frame.current?.contentWindow), [])
  useEffect(() => {
    const { check } = useSceneServer.getState()
    // Checked at once as well, since the interval first fires after ten seconds and the frame
    // waits for the first result.
    void check()
    const timer = setInterval(() => void check(), CHECK_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [useSceneServer])

  // After a reload raises `loads` from 1 to 2, `lastLoaded` is still 1, and the cover stays until
  // the new frame's load sets it to 2.
  const isLoading = server.status === 'unknown' || lastLoaded !== server.loads
  const choose = (departmentId: string) => setChoice({ orgId: activeOrgId, departmentId })
  // The button changes at once; the scene's own `tarvio:editor-state` message then sets `editing`
  // to what it reports.
  const toggleEditor = () => {
    useEditorStore.getState().setEditing(!editing)
    tell({ type: 'tarvio:editor', action: 'toggle' })
  }
  return (
    <div className="office">
      {/* The first check starts the server. */}
      {server.status !== 'unknown' && (
        <iframe
          key={server.loads}
          ref={frame}
          title="Roomlet"
          src={address}
          // Any page may stand at this address. It can't open windows, nor lead this one elsewhere.
          sandbox="allow-scripts allow-same-origin"
          onLoad={() => {
            server.frameLoaded()
            // Has to come before the agents are sent, as `tell` stays silent until this frame is
            // the recorded one. A delayed send that fires after the frame was replaced is dropped
            // in the same way.
            loadedFrame.current = frame.current
            setLastLoaded(server.loads)
            for (const delay of SENT_AFTER_LOAD_MS) setTimeout(tellAgents, delay)
          }}
        />
      )}
      {isLoading && (
        <div className="office-cover">
          <Loading text="Loading…" />
        </div>
      )}
      {popUp.open && <div className="office-shield" />}
      <div className="office-bar">
        <div className="office-control" hidden={editing}>
          <PickerButton {...trigger} label={department ? getDepartmentDisplayName(department) : ALL} />
        </div>
        <div className="office-control">
          <Button
            kind={editing ? 'accent' : 'quiet'}
            size="small"
            icon={editing ? icons.close : icons.edit}
            disabled={isLoading} // a scene that is still to come begins without its editor
            onClick={toggleEditor}
          >
            {editing ? 'Done' : 'Edit office'}
          </Button>
        </div>
      </div>
      <Menu {...popUp} label="Departments" width={260} place={{ side: 'below', align: 'start', gap: 6 }}>
        {departments.length === 0 ? (
          <p className="office-none">No divisions — create one on the Org Chart</p>
        ) : (
          <>
            <MenuRow label={ALL} checked={!department} onChoose={() => choose('')} />
            {departments.map((listed) => (
              <MenuRow
                key={listed.id}
                label={getDepartmentDisplayName(listed)}
                trailing={String(staffOf(listed).length)}
                checked={listed === department}
                onChoose={() => choose(listed.id)}
              />
            ))}
          </>
        )}
      </Menu>
      {server.status === 'offline' && (
        <div className="office-cover">
          <EmptyState
            icon={icons.offline}
            title="Roomlet is offline"
            hint="Start the Roomlet server to see your agents in the pixel world."
            action={
              <Button icon={icons.retry} busy={server.checking && 'Checking...'} onClick={() => void server.reload()}>
                Reload
              </Button>
            }
          />
        </div>
      )}
    </div>
  )
}

/** Writes down what the scene tells of its editor. Returns the function that ends it. */
function followScene(findScene: () => Window | null | undefined): () => void {
  const listening = new AbortController()
  addEventListener(
    'message',
    ({ source, data }) => {
      // Other windows and extensions can post messages here too, so only those from the scene's
      // own window are read. Null is ruled out separately because its `typeof` is also `object`.
      if (!source || source !== findScene() || typeof data !== 'object' || data === null) return
      const { setEditing, setSelection, setInventory } = useEditorStore.getState()
      if (data.type === 'tarvio:editor-state') {
        setEditing(data.active === true)
        // Without an open editor nothing is selected, so marks from the last session don't linger
        // in the panel.
        if (data.active !== true) setSelection(NOTHING_SELECTED)
      } else if (data.type === 'tarvio:editor-inventory') {
        setInventory(normalizeInventory(data))
        // The selection lies beside the lists, so it is taken from the wrapped `inventory` if
        // there is one and otherwise from the message itself. If it is absent,
        // `normalizeSelection` still gives a selection with nothing chosen.
        const { selection } = typeof data.inventory === 'object' && data.inventory !== null ? data.inventory : data
        setSelection(normalizeSelection(selection))
      }
    },
    { signal: listening.signal },
  )
  return () => listening.abort()
}
