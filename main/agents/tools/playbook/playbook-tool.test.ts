/*
 * Checks update_playbook against a Playbook in a folder of the test's own. Each row of a table
 * sets the text, makes one change through the tool and compares the whole text that results.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Playbook } from '../../runtime/playbook/playbook.ts'
import { createTestSetting } from '../tool-fixture.ts'
import { createPlaybookTool } from './playbook-tool.ts'

/**
 * A row with a title replaces a section, one without appends. "$&" has to arrive as it is, though
 * String.replace would read it as the matched text. A title may come with its "## ", and content
 * may repeat the heading, but the result has it once.
 */
const changes: { before: string; title?: string; content: string; after: string }[] = [
  { before: '', content: 'a', after: '\n\na' },
  { before: '## A\n1\n\n## B\n2', title: 'A', content: '$&', after: '## A\n$&\n\n## B\n2' },
  { before: '## A to avoid\n1\n## A\r\n2', title: 'A', content: '3', after: '## A to avoid\n1\n## A\n3\n' },
  { before: '## Tools (new)\n1', title: 'Tools (new)', content: '2', after: '## Tools (new)\n2\n' },
  { before: '## A\n1', title: '## A', content: '## A\n2', after: '## A\n2\n' },
  { before: '1', title: 'A', content: '2', after: '1\n\n## A\n2\n' },
  { before: '## A\n1\n### Run: 1\n### B\n', title: 'A', content: '2', after: '## A\n2\n\n### Run: 1\n### B\n' },
]

test('an agent adds to its playbook, or replaces the section of a title', async (t) => {
  const { folder, setting, textOf } = createTestSetting(t)
  const playbook = new Playbook({ agentDir: folder, now: () => 0, log() {} })
  Object.assign(setting.parts, { stores: { playbook } })
  const { update_playbook } = createPlaybookTool()
  for (const { before, title, content, after } of changes) {
    // Each row starts from its own text, so no row depends on the one before.
    playbook.changePlaybookText(() => before)
    const action = title ? 'replace_section' : 'append'
    assert.equal(textOf(await update_playbook({ action, content, section_title: title }, setting)), 'Playbook updated.')
    assert.equal(playbook.readPlaybookText(), after)
  }
  const untitled = await update_playbook({ action: 'replace_section', content: 'x' }, setting)
  assert.equal(textOf(untitled), 'Error: replace_section needs a section_title')
})
