import { memo } from 'react'
import { OneLine, ToolIcon } from '../../kit/index.ts'
import type { TabMessage } from '../../state/session-tab.ts'
import { AutomationTraceCard } from './automation-trace-card.tsx'
import { CommandResult } from './command-result.tsx'
import { DiffView } from './diff-view.tsx'
import { FileCard } from './file-card.tsx'
import { generatedMedia } from './generated-media.ts'
import { GeneratedMediaGrid } from './generated-media-grid.tsx'
import { getToolDescription } from './tool-descriptions.ts'
import { parseFailure } from './tool-results.ts'

/** A call and, once it has ended, what came of it. Its message is a new record whenever something about it changes. */
export const ToolRow = memo(({ tool }: { tool: TabMessage }) => {
  const { toolInput, toolStatus } = tool
  const name = tool.toolName || 'Tool'
  const media = generatedMedia(tool)
  return (
    <div className="tool-row">
      <div className="tool-row-line" data-running={toolStatus === 'running'}>
        <ToolIcon name={name} size={14} />
        <OneLine>{getToolDescription(name, toolInput)}</OneLine>
      </div>
      <ToolResult tool={tool} />
      {toolStatus === 'completed' && media.length > 0 && <GeneratedMediaGrid attachments={media} />}
    </div>
  )
})

/** What came of a call, where its result has a form of its own or it failed. */
export function ToolResult({ tool: { toolName, toolInput, toolStatus, content } }: { tool: TabMessage }) {
  if (toolStatus !== 'completed') return null
  switch (toolName) {
    case 'execute_command':
    case 'Bash':
    case 'shell':
      return <CommandResult content={content} toolInput={toolInput} />
    case 'write_file':
      return (
        <>
          <FileCard content={content} />
          <Failure content={content} />
        </>
      )
    case 'Edit':
    case 'Write':
      return parseFailure(content) ? <Failure content={content} /> : <DiffView input={toolInput} />
    case 'control_screen':
    case 'control_browser':
      return (
        <>
          <AutomationTraceCard content={content} surface={toolName} />
          <Failure content={content} />
        </>
      )
    default:
      return <Failure content={content} />
  }
}

/** Or it would look as if the call had done what its line says. */
function Failure({ content }: { content: string }) {
  const failure = parseFailure(content)
  return failure && <div className="tool-failure">{failure}</div>
}
