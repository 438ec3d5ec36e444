import { motion } from 'motion/react'
import { useState } from 'react'
import { appearances, icons, OneLine, ToolIcon } from '../../kit/index.ts'
import type { TabMessage } from '../../state/session-tab.ts'
import { generatedMedia } from './generated-media.ts'
import { toolSummary } from './tool-descriptions.ts'
import { ToolRow } from './tool-row.tsx'
import './tool-group.css'

/** More calls than these are told by their icons and their number. */
const DESCRIBED_CALLS = 2
const SHOWN_ICONS = 6

type ToolGroupProps = {
  /** Calls that follow each other; at least one. */
  tools: TabMessage[]
  /** Appears without movement, as the messages of an opened conversation do. */
  skipMotion: boolean
}

/** Open while one of its tools is at work, or when what a tool made is to be seen; else one line that opens it. */
export function ToolGroup({ tools, skipMotion }: ToolGroupProps) {
  const [isOpenedByUser, setOpenedByUser] = useState(false)
  const isRunning = tools.some(({ toolStatus }) => toolStatus === 'running')
  const isOpen = isOpenedByUser || isRunning || tools.some((tool) => generatedMedia(tool).length > 0)
  const appear = (how: typeof appearances.toolRows) => (skipMotion ? { initial: false as const } : how)
  return (
    <div className="tool-group">
      {!isRunning && (
        <button type="button" aria-expanded={isOpen} onClick={() => setOpenedByUser(!isOpen)}>
          {isOpen ? <icons.opened size={12} /> : <icons.closed size={12} />}
          <motion.span key={isOpen ? 'open' : 'closed'} {...appear(appearances.toolSummary)}>
            {isOpen ? countSteps(tools) : <Summary tools={tools} />}
          </motion.span>
        </button>
      )}
      {isOpen && (
        <motion.div className="tool-group-rows" {...appear(appearances.toolRows)}>
          {tools.map((tool) => (
            <ToolRow key={tool.id} tool={tool} />
          ))}
        </motion.div>
      )}
    </div>
  )
}

function Summary({ tools }: Pick<ToolGroupProps, 'tools'>) {
  if (tools.length <= DESCRIBED_CALLS) return <OneLine>{toolSummary(tools)}</OneLine>
  const unshown = tools.length - SHOWN_ICONS
  return (
    <>
      <span className="tool-group-icons">
        {tools.slice(0, SHOWN_ICONS).map(({ id, toolName }) => (
          <ToolIcon key={id} name={toolName || 'Tool'} size={8} />
        ))}
      </span>
      {unshown > 0 && <span>+{unshown}</span>}
      <span>{countSteps(tools)}</span>
    </>
  )
}

function countSteps({ length }: TabMessage[]): string {
  return length === 1 ? '1 step' : `${length} steps`
}
