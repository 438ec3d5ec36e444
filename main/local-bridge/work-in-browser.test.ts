import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { BROWSER_TOOLS } from '../browser/embedded/eb-tools.ts'
import { ToolService } from '../browser/embedded/tool-service.ts'
import { workInBrowser } from './work-in-browser.ts'

test('where no model can read a page for the one in a coding CLI, that one gets the text', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'work-in-browser-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const service = new ToolService({
    folder,
    isCliAtWork: () => false,
    browsers: {
      getSession: () => null,
      createBrowser: async () => ({}) as never,
      executeToolAction: async (_id, _name, action) =>
        action === 'extract_text'
          ? { success: true, data: '{"text":"12 roses"}' }
          : { success: false, error: 'extract_provider_unavailable' },
    },
    log() {},
  })
  await service.start()
  t.after(() => service.close())
  const agent = { agentId: 'mcp-agent', agentName: 'MCP Agent' }
  const { signal } = new AbortController()
  const answer = await workInBrowser(folder, BROWSER_TOOLS['eb_extract']!, agent, { question: 'How many?' }, signal)
  assert.match(JSON.stringify(answer), /Find the answer in what it says:.*12 roses/)
  assert.ok(!('isError' in answer))
})
