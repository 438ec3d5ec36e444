/*
 * Folds the steps before an answer under a title derived from their texts. Text segments become
 * quiet markdown and tool segments one row for each call, in the order of the turn. The block is
 * drawn again only when its streaming flag or its segments differ by areSameSegments, so a change
 * which that comparison overlooks would not appear.
 */
import { memo, useMemo, useState } from 'react'
import { Fold, Markdown, OneLine, ToolIcon } from '../../kit/index.ts'
import type { TabMessage } from '../../state/session-tab.ts'
import { getToolDescription, ToolResult } from '../tools/index.ts'
import { areSameSegments, type TurnSegment } from './display-items.ts'
import { NarrationIcon } from './narration-icon.tsx'
import { deriveThoughtTitle, extractToolSubDetail, narrationOf } from './thoughts.ts'
import './light-band.css'
import './thought-block.css'

type ThoughtBlockProps = {
  segments: readonly TurnSegment[]
  isStreaming?: boolean
}

/** What was said and done on the way to an answer, under one line. */
export const ThoughtBlock = memo(
  ({ segments, isStreaming = false }: ThoughtBlockProps) => {
    // Starts closed, and streaming doesn't touch it: a fold that the user has opened stays open
    // when the turn ends.
    const [isOpen, setOpen] = useState(false)
    const title = (
      <span className={isStreaming ? 'light-band' : undefined}>{deriveThoughtTitle(segments, isStreaming)}</span>
    )
    return (
      <div className="thought">
        <Fold title={title} open={isOpen} onToggle={setOpen}>
          <div className="thought-rows">
            {segments.map((segment) =>
              segment.type === 'text' ? (
                <Narration key={segment.message.id} content={segment.message.content} />
              ) : (
                segment.messages.map((tool) => <ToolStep key={tool.id} tool={tool} />)
              ),
            )}
          </div>
        </Fold>
      </div>
    )
  },
  (before, now) => before.isStreaming === now.isStreaming && areSameSegments(before.segments, now.segments),
)

function Narration({ content }: { content: string }) {
  const text = useMemo(() => narrationOf(content), [content])
  // Content can come out empty once its attachment markers are taken out; an icon without words
  // would be left.
  if (!text) return null
  return (
    <div>
      <NarrationIcon />
      <Markdown look="quiet" text={text} />
    </div>
  )
}

function ToolStep({ tool }: { tool: TabMessage }) {
  const { toolInput } = tool
  const toolName = tool.toolName || 'Tool'
  const description = getToolDescription(toolName, toolInput)
  // Takes the description so that a path named there isn't shown twice: "Read a.ts" with the path
  // "a.ts" gives no detail.
  const detail = extractToolSubDetail(toolInput, description)
  return (
    <div>
      <ToolIcon name={toolName} size={14} />
      <div>
        <OneLine>{description}</OneLine>
        {detail && <small>{detail}</small>}
        <ToolResult tool={tool} />
      </div>
    </div>
  )
}
