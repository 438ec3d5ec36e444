import { isRecord } from '../../window-bridge/shapes.ts'
import type { BrowserToolResult } from '../browser/embedded/action-result.ts'
import type { BrowserTool } from '../browser/embedded/eb-tools.ts'
import { describeResult, recentActions } from '../browser/embedded/result-content.ts'
import { parseJson } from '../parse-json.ts'
import { postToApp } from './call-main-process.ts'

/** Who works with a coding CLI alone has no other model that could answer questions about a page. */
const NO_MODEL = 'extract_provider_unavailable'
const READ_YOURSELF = 'No other model can read the page for you. Find the answer in what it says:'

type Agent = { agentId: string; agentName: string; chatTabId?: string | undefined }

/** Works in the agent's browser, which the running app keeps. */
export async function workInBrowser(
  folder: string,
  { action }: BrowserTool,
  agent: Agent,
  params: Record<string, unknown>,
  signal: AbortSignal,
) {
  const act = async (name: string) => {
    const body = JSON.stringify({ ...agent, action: name, params })
    const answer = parseJson(await postToApp(folder, 'embedded-browser', '/tool', body, signal))
    if (isRecord(answer) && 'success' in answer) return answer as BrowserToolResult
    throw new Error(isRecord(answer) && answer['error'] ? String(answer['error']) : 'Tarvio gave no answer.')
  }
  const result = await act(action)
  if (result.error === NO_MODEL) {
    const page = await act('extract_text')
    if (page.success) return { content: [{ type: 'text', text: READ_YOURSELF }, ...describeResult(page)] }
  }
  if (!result.success) return { content: [{ type: 'text', text: describeFailure(result) }], isError: true }
  const content = describeResult(result)
  if (action !== 'navigate') return { content }
  // The agent goes on with what it finds there.
  const state = await act('get_state')
  return { content: state.success ? [...content, ...describeResult({ success: true, data: state.data! })] : content }
}

function describeFailure(result: BrowserToolResult): string {
  const { success: _, recent_actions_summary: __, debug: ___, target_fingerprint: ____, ...failure } = result
  // The browser's own error names a tool as agents without a coding CLI once had it.
  return `${recentActions(result)}${JSON.stringify(failure, null, 2)}`.replaceAll('browser_navigate', 'eb_navigate')
}
