/*
 * Drives the skill tool with a lookup that knows one skill and works the arguments into its text.
 * The padded name shows that blanks around it are trimmed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSkillTool } from './skill-tool.ts'

test('a skill answers its instructions, and an unknown one a sentence', async () => {
  const invokeSkill = (name: string, args?: string) => (name === 'blog' ? `Write a blog ${args}` : null)
  const { invoke_skill } = createSkillTool({ invokeSkill, locateSkill: () => '/skills/blog.md', log: () => {} })
  const instructions = 'Write a blog on tea'
  assert.deepEqual(await invoke_skill({ name: ' blog ', args: 'on tea' }), { skill: 'blog', instructions })
  // Makes 10,000 characters of arguments, too many for one answer, so the note must name the file.
  const { note } = await invoke_skill({ name: 'blog', args: 'word '.repeat(2_000) })
  assert.match(String(note), /read the rest in \/skills\/blog\.md/)
  assert.match(String((await invoke_skill({ name: 'x' })).error), /^Skill "x" not found/)
  assert.deepEqual(await invoke_skill({}), { error: 'Missing skill name.' })
})
