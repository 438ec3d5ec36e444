/** Lets an agent rewrite its playbook, which its next runs read. */
import { contentOf, textOf } from '../../../engine/tools/argument-values.ts'
import { splitBlocks } from '../../runtime/playbook/playbook-blocks.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { tellingFailures } from '../telling-failures.ts'

export function createPlaybookTool() {
  return {
    update_playbook: tellingFailures((params, { parts }) => {
      const { playbook } = parts.stores
      const [content, title] = [contentOf(params['content']), titleIn(params['section_title'])]
      if (params['action'] === 'append') playbook.appendPlaybookText(content)
      else if (!title.trim()) return toolErrorResult('replace_section needs a section_title')
      else playbook.changePlaybookText((text) => replaceSection(text, title, content))
      return 'Playbook updated.'
    }),
  } satisfies AgentToolExecutors
}

/** Models copy the whole heading. */
function titleIn(heading: unknown): string {
  return textOf(heading).replace(/^[#\s]+/, '')
}

/** A section that is not there yet is added. */
function replaceSection(text: string, title: string, content: string): string {
  const heading = `## ${title}\n`
  // A second heading would keep these rules beside those that replace them later.
  const section = `${heading}${content.startsWith(heading) ? content.slice(heading.length) : content}\n`
  const start = findHeading(text, `## ${title}`)
  if (start === -1) return `${text}\n\n${section}`
  const [, ...others] = splitBlocks(text.slice(start + 1))
  return text.slice(0, start) + section + (others.length > 0 ? `\n${others.join('')}` : '')
}

/** "## Tools" does not stand for "## Tools to avoid". */
function findHeading(text: string, heading: string): number {
  let start = text.indexOf(heading)
  while (start !== -1 && !/^[ \t\r]*(\n|$)/.test(text.slice(start + heading.length))) {
    start = text.indexOf(heading, start + 1)
  }
  return start
}
